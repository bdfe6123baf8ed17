#pragma once

#include "gui/network/list/NetMIDIHostEntryProvider.h"
#include "gui/network/list/RowStack.h"
#include "gui/toolkit/panels/ComponentBlinker.h"
#include "gui/toolkit/panels/SolidComponent.h"
#include "gui/toolkit/rows/SettingsWatcher.h"
#include "gui/toolkit/rows/TarvButtonPropertyComponent.h"

#include <functional>
#include <memory>
#include <vector>

class MultilineLabel;
class RootWindowController;
class SubPanelPropertyComponent;

// The list of all devices in the network, of all protocols, sorted by name. Hidden devices are on a page of
// their own. Other components can be added above and below the devices. The list must be inside a scroll box.
// Message thread only.
class NetMIDIHostList : public SolidComponent,
                        private NetMIDIHostEntryProvider::Listener,
                        private juce::Timer,
                        private TarvButtonPropertyComponent::Listener
{
public:
    using Providers = std::vector<std::unique_ptr<NetMIDIHostEntryProvider>>;

    static Providers createProviders();

    // `pages` shows the pages that the list opens.
    NetMIDIHostList (RootWindowController& pages, Providers protocols);
    ~NetMIDIHostList() override;

    void addHeaderComponent (std::unique_ptr<juce::Component> header);
    // Adds a row below the devices.
    SubPanelPropertyComponent* addLink (const juce::String& text, std::function<void()> onClick);

    // start() begins to show devices, and stop() removes them from the list.
    void start();
    void stop();

    // Call this after settings were read.
    void refresh();

    // Scrolls to the components above the devices. A device that has begun to wait for the user within the
    // last second stays in view.
    void revealHeaders();

    // Opens the page of a device, like a click on its row. Returns false if there is no such row.
    bool showDetailsByName (const Tarv::BString& persistentId);

    // Returns the row of this device in this protocol, or null.
    const NetMIDIHostEntry* findEntry (const Tarv::BString& protocolId, const Tarv::BString& name) const;

    // The rows are sorted, and include those that are hidden or fade away.
    const std::vector<NetMIDIHostEntry*>& getEntries() const override { return entries; }

    void visibilityChanged() override;
    void childBoundsChanged (juce::Component* child) override;

private:
    void entryAdded (NetMIDIHostEntry& entry) override;
    void entryRemoved (NetMIDIHostEntry& entry) override;
    void entryChanged (NetMIDIHostEntry&) override;
    void setEntryHidden (NetMIDIHostEntry& entry, bool isHidden) override;
    void setBlinking (juce::Component& component, ConnectionLook::Blink blink) override;
    void showDetails (NetMIDIHostEntry& entry) override;
    void revealEntry (NetMIDIHostEntry& entry) override;

    void buttonPropertyClicked (TarvButtonPropertyComponent* row) override;

    void requestUpdate();
    void handleAsyncUpdate() override;
    void updateEntries();
    void coverTwins(); // hides further rows of a device that speaks several protocols
    juce::String findAdvice() const;
    void timerCallback() override;
    void layoutContent() override;
    void openHiddenDevices();
    void scrollToEntry();

    RootWindowController& rootController;
    const Providers providers;
    std::vector<NetMIDIHostEntry*> entries;

    struct Link
    {
        std::unique_ptr<SubPanelPropertyComponent> row;
        std::function<void()> onClick;
    };

    std::vector<std::unique_ptr<juce::Component>> headers;
    std::vector<Link> links;
    RowStack rows{ *this };
    std::unique_ptr<MultilineLabel> advice; // about devices that are missing
    // One of `links`, created for the first hidden device.
    SubPanelPropertyComponent* hiddenDevicesRow = nullptr;
    SafePointer<SolidComponent> hiddenDevicesPage;
    // This row stays in view for a second, even if something appears above it.
    SafePointer<juce::Component> entryToReveal;
    juce::uint32 revealTime = 0;
    bool headersToReveal = false;
    ComponentBlinker fastBlinker{ { 1.0f, 0.6f, 0.3f } };
    ComponentBlinker slowBlinker{ { 1.0f, 0.6f, 0.8f } };
    bool running = false;
    bool placing = false;
    bool updatePending = false;
    // Updates the list when settings have changed, because the preferred protocols decide which rows are
    // shown.
    SettingsWatcher preferences{ [this] { requestUpdate(); } };
};
