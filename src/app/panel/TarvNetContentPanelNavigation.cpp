#include "app/panel/PageList.h"
#include "app/panel/TarvNetContentPanel.h"
#include "app/panel/WindowCommand.h"
#include "gui/network/list/NetMIDIHostList.h"
#include "gui/pages/LogWindowContent.h"
#include "gui/toolkit/stack/ToolbarSubWindowContent.h"

bool TarvNetContentPanel::backButtonPressed()
{
    if (rootWindowController.isEmpty())
        return false;
    rootWindowController.popSubWindow();
    return true;
}

void TarvNetContentPanel::openPage (int id, const Tarv::BString& argument)
{
    if (id == WindowCommand::toggleLog)
        return showLog (logView->getResizeGrip()->isCollapsed());
    if (id == WindowCommand::checkUpdates)
        return checkForUpdates();
    if (id == WindowCommand::openLog)
    {
        showLog (true);
        return doCommand (WindowCommand::showWindow);
    }

    if (id == WindowCommand::deviceDetails)
    {
        // If the device no longer exists, show the device list.
        if (deviceList == nullptr || ! deviceList->showDetailsByName (argument))
            while (rootWindowController.getTopSubWindow() != nullptr)
                rootWindowController.popSubWindow();
        return doCommand (WindowCommand::showWindow);
    }

    const auto* page = findPage (id);
    if (page == nullptr)
        return BContentPanel::openPage (id, argument);

    if (! rootWindowController.isTopSubWindow (juce::String (id)))
        showPage (page->make(), id);
    doCommand (WindowCommand::showWindow);
}

// If there is a tray icon, the window needs no menu, because the icon's menu has the same items.
void TarvNetContentPanel::fillTrayMenu (Tr::BMenu& menu, bool isForTray)
{
    if (isForTray || ! trayIcon.isAdded())
        BContentPanel::fillTrayMenu (menu, true);
}

void TarvNetContentPanel::showPage (std::unique_ptr<juce::Component> page, int id)
{
    page->setComponentID (juce::String (id));
    if (auto* scrolled = dynamic_cast<ScrollableSubWindowContentPanel*> (page.get()))
    {
        page.release();
        return rootWindowController.pushScrollablePanel (scrolled);
    }
    if (auto* whole = dynamic_cast<SubWindowContent*> (page.get()))
    {
        page.release();
        return rootWindowController.pushSubWindow (whole);
    }

    const auto* panel = dynamic_cast<SolidComponent*> (page.get());
    const bool hasNoAccessory = panel != nullptr && panel->noTopBarAccessory;
    auto wrapper = std::make_unique<ToolbarSubWindowContent> (std::move (page));
    wrapper->setComponentID (juce::String (id));
    wrapper->noTopBarAccessory = hasNoAccessory;
    rootWindowController.pushSubWindow (wrapper.release());
}
