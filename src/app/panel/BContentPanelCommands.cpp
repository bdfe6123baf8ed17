#include "app/panel/BContentPanel.h"
#include "app/panel/NotificationSettings.h"
#include "app/panel/WindowCommand.h"
#include "engine/KsMaster.h"
#include "foundation/ApplicationSettings.h"
#include "gui/toolkit/window/BWindow.h"
#include "platform/lock.h"
#include "platform/system.h"
#include "qtmnp/hub/NetMidiManagerImpl.h"

#include <algorithm>
#include <string_view>

using Tarv::BString;
using Tr::KsMaster;
using Tr::NetMidiManagerImpl;

// --- From other threads -------------------------------------------------------------------------------

void BContentPanel::runOnMessageThread (std::function<void()> function)
{
    {
        const Lock hold (commandLock);
        functions.push_back (std::move (function));
    }
    triggerAsyncUpdate();
}

void BContentPanel::doCommand (int id, const BString& argument)
{
    const bool isNow = juce::MessageManager::existsAndIsCurrentThread();
    {
        const Lock hold (commandLock);
        pendingCommand = { isNow ? 0 : id, isNow ? BString() : argument };
    }
    if (isNow)
        openPage (id, argument);
    else
        triggerAsyncUpdate();
}

void BContentPanel::handleAsyncUpdate()
{
    std::pair<int, BString> command;
    std::vector<std::function<void()>> toRun;
    {
        const Lock hold (commandLock);
        command = std::exchange (pendingCommand, {});
        toRun.swap (functions);
    }
    for (const auto& function : toRun)
        function();
    if (command.first != 0)
        openPage (command.first, command.second);
    BContentBase::handleAsyncUpdate();
}

void BContentPanel::runAlertAction (const BString& action)
{
    const auto words = action.view();
    constexpr std::string_view start = "show.";
    if (! words.starts_with (start))
        return;
    const auto rest = words.substr (start.size());
    const auto end = std::min (rest.find ('.'), rest.size());
    const BString number (rest.substr (0, end));
    if (const int id = static_cast<int> (number.toUnsigned()); id != 0)
        doCommand (id, BString (rest.substr (std::min (end + 1, rest.size()))));
}

void BContentPanel::onAlertAction (const BString&, const BString& action)
{
    runAlertAction (action);
}

// --- The table ----------------------------------------------------------------------------------------

void BContentPanel::openPage (int id, const BString&)
{
    auto& window = *BWindow::mainWindow;
    const int command = commandOf (id);
    for (const auto& notification : Notify::menu)
        if (command == notification.command)
            return notification.toggle();

    switch (command)
    {
        case WindowCommand::rescanPorts:
        {
            Tarv::BStringList words;
            words.list.add ("-rescanMIDI");
            return KsMaster::getInstance()->executeCommand (words);
        }
        case WindowCommand::importSettings:
            return settingsTransfer.importSettings();
        case WindowCommand::exportSettings:
            return settingsTransfer.exportSettings();
        case WindowCommand::toggleAutostart:
            return toggleAutostart();
        case WindowCommand::toggleDocumentation:
            return ProjectMenu::toggleDocumentation();
        case WindowCommand::showWindow:
            return window.setShown (true);
        case WindowCommand::hideWindow:
            return window.setShown (false);
        case WindowCommand::minimiseWindow:
            return window.putAway();
        case WindowCommand::showOnMainMonitor:
            return window.requestShowCentred();
        case WindowCommand::quit:
            return juce::JUCEApplicationBase::quit();
        case WindowCommand::settingsPage:
            return showWindowMenu();
        case WindowCommand::togglePreset:
            return projectMenu.togglePreset (id - command);
        case WindowCommand::disconnectPeer:
            return disconnectPeer (id - command);
        case WindowCommand::disconnectAll:
            for (size_t i = 0; i < connectionNames.toDisconnect.size(); ++i)
                disconnectPeer (static_cast<int> (i));
            return;
        case WindowCommand::connectPeer:
            return connectPeer (id - command);
        case WindowCommand::openWebPage:
            return openWebPage (id - command);
        default:
            return;
    }
}

void BContentPanel::toggleAutostart()
{
    KsMaster::isAutostartEnabled() ? KsMaster::uninstallAutostart() : KsMaster::installAutostart();
}

// --- Peers of the menu last built ---------------------------------------------------------------------

template <typename List>
static const typename List::value_type* findEntry (const List& list, int index)
{
    return index < static_cast<int> (list.size()) ? &list[static_cast<size_t> (index)] : nullptr;
}

void BContentPanel::disconnectPeer (int index)
{
    if (const auto* entry = findEntry (connectionNames.toDisconnect, index))
        NetMidiManagerImpl::getInstance()->disconnectByName (entry->second, {});
}

void BContentPanel::connectPeer (int index)
{
    if (const auto* entry = findEntry (connectionNames.toConnect, index))
        NetMidiManagerImpl::getInstance()->connect (entry->second);
}

void BContentPanel::openWebPage (int index)
{
    if (const auto* entry = findEntry (connectionNames.webPages, index))
        platform::openUrl (std::string (entry->second.view()));
}
