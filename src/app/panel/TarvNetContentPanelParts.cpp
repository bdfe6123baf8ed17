#include "app/panel/TarvNetContentPanel.h"
#include "app/panel/WindowCommand.h"
#include "gui/network/list/NetMIDIHostList.h"
#include "gui/pages/AlertsGUI.h"
#include "gui/pages/AlertsGUIPanel.h"
#include "gui/pages/KSPlayerPanel.h"
#include "gui/pages/LogWindowContent.h"
#include "gui/toolkit/stack/ToolbarSubWindowContent.h"

// --- Devices and alerts -------------------------------------------------------------------------------

void TarvNetContentPanel::addDeviceList()
{
    auto list = std::make_unique<NetMIDIHostList> (rootWindowController, NetMIDIHostList::createProviders());
    auto alerts = std::make_unique<AlertsGUIPanel>();
    alerts->onNewBox = [shown = list.get()] { shown->revealHeaders(); };
    list->addHeaderComponent (std::move (alerts));
    midiAlert.emplace();
    list->addLink ("Connect to IP address...", [this] { doCommand (WindowCommand::addressPage); });
    deviceList = list.get();
    deviceListScroller = adopt (std::make_unique<TarvVerticalScrollbox> (std::move (list)));
}

// A page covers the alerts, so its top bar shows them, too.
void TarvNetContentPanel::subWindowTopBarCreated (RootWindowController*, SubWindowContent* page,
                                                  TopBarPanel* topBar)
{
    if (! page->noTopBarAccessory && topBar->getAccessory() == nullptr)
        topBar->setAccessory (std::make_unique<AlertsGUI>());
}

// --- The log ------------------------------------------------------------------------------------------

void TarvNetContentPanel::addLogView()
{
    logView = adopt (std::make_unique<LogWindowContent>());
    logView->hideTopLine = true;
    logView->setCompactLayout (true);
    logView->setSpacing (0, 5);
    logView->addResizeGrip (true);
    logView->getResizeGrip()->collapse();
    logView->addComponentListener (this);
    tileBar->addTile (WindowCommand::toggleLog, "Log", "icon_log_light.svg");
}

void TarvNetContentPanel::settingsParsed()
{
    BContentPanel::settingsParsed();
    if (logView != nullptr)
        logView->loadSettings ("Log");
    if (started)
        OnlineUpdate::getInstance()->start();
    if (deviceList != nullptr)
        deviceList->refresh();
}

void TarvNetContentPanel::componentMovedOrResized (juce::Component&, bool, bool wasResized)
{
    if (wasResized)
        requestLayout();
}

int TarvNetContentPanel::getLogHeight() const
{
    return logView != nullptr ? logView->getResizeGrip()->getWantedSize() : 0;
}

bool TarvNetContentPanel::hasLogText() const
{
    return logView != nullptr && logView->hasText();
}

void TarvNetContentPanel::showLog (bool shown)
{
    auto& grip = *logView->getResizeGrip();
    if (shown)
        grip.expand();
    else
        grip.collapse();
}

// --- Dropped files ------------------------------------------------------------------------------------

void TarvNetContentPanel::filesDropped (const juce::StringArray& paths, int, int)
{
    juce::Array<juce::File> files;
    for (const auto& path : paths)
        files.add (juce::File (path));
    if (auto* page = findPlayerPage())
        page->importProjectFiles (files);
}

// Opens the page if it isn't open.
KSPlayerPanel* TarvNetContentPanel::findPlayerPage()
{
    const juce::String id (WindowCommand::translatorPage);
    if (rootWindowController.findSubWindow (id) == nullptr)
        doCommand (WindowCommand::translatorPage);
    auto* page = dynamic_cast<ToolbarSubWindowContent*> (rootWindowController.findSubWindow (id));
    return page != nullptr ? dynamic_cast<KSPlayerPanel*> (page->getContent()) : nullptr;
}
