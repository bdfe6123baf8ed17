#include "app/panel/BContentPanel.h"
#include "engine/KsMaster.h"
#include "foundation/AppEvents.h"
#include "gui/toolkit/window/BWindow.h"

using Tarv::BString;

// --- From other threads -------------------------------------------------------------------------------

void BContentPanel::runOnMessageThread (std::function<void()> function)
{
    {
        const std::lock_guard hold (commandLock);
        functions.push_back (std::move (function));
    }
    triggerAsyncUpdate();
}

void BContentPanel::doCommand (int id, const BString& argument)
{
    const bool isNow = juce::MessageManager::existsAndIsCurrentThread();
    {
        const std::lock_guard hold (commandLock);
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
        const std::lock_guard hold (commandLock);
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

// --- Of later starts ----------------------------------------------------------------------------------

void BContentPanel::handleCommandLine (Tarv::BStringList& words)
{
    if (words.list.isEmpty())
        BWindow::mainWindow->setShown (true);
}

// --- The table ----------------------------------------------------------------------------------------

void BContentPanel::openPage (int id, const BString&)
{
    auto& window = *BWindow::mainWindow;
    switch (id)
    {
        case 100:
            return window.setShown (true);
        case 101:
            return window.setShown (false);
        case 102:
            return window.minimiseButtonPressed();
        case 103:
            return window.requestShowCentred();
        case 104:
            return juce::MessageManager::getInstance()->stopDispatchLoop();
        default:
            break;
    }
}
