#include "app/ActivePresetsPersistence.h"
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

using Tarv::ApplicationSettings;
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

void BContentPanel::onMessage (int level, const BString&)
{
    if (level == 1)
        errorSeen = true;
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
            return toggleDocumentation();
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
            return togglePreset (id - command);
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

// --- The open project ---------------------------------------------------------------------------------

void BContentPanel::togglePreset (int index)
{
    if (index >= static_cast<int> (menuPresets.size()))
        return;
    const auto preset = menuPresets[static_cast<size_t> (index)];
    const bool isActive = ! preset->isActive();
    if (const auto file = KsMaster::getProjectFile(); ! file.isEmpty())
        ApplicationSettings::getInstance()
            ->getSection (ActivePresetsPersistence::sectionOf (file))
            ->setBool (preset->name, isActive);
    preset->setActive (isActive);
}

// The key of the list of projects whose documentation isn't offered.
static constexpr const char* noDocumentationKey = "NoDocumentation";

static std::vector<BString> readSilentProjects()
{
    Tarv::BStringList list;
    ApplicationSettings::getInstance()->getSection ("Current")->getStringList (noDocumentationKey, list);
    return { list.list.begin(), list.list.end() };
}

bool BContentPanel::isDocumentationOffered()
{
    const auto project = KsMaster::getProjectFile();
    const auto silent = readSilentProjects();
    return project.isEmpty()
           || std::none_of (silent.begin(), silent.end(),
                            [&] (const BString& file) { return file.equals (project, true); });
}

void BContentPanel::toggleDocumentation()
{
    const auto project = KsMaster::getProjectFile();
    if (project.isEmpty())
        return;
    Tarv::BStringList list;
    for (const auto& file : readSilentProjects())
        if (! file.equals (project, true))
            list.list.add (file);
    if (isDocumentationOffered())
        list.list.add (project);
    ApplicationSettings::getInstance()->getSection ("Current")->setStringList (noDocumentationKey, list);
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
