#pragma once

#include "gui/network/NetMIDIHostEntryProvider.h"
#include "gui/network/RowStack.h"
#include "gui/toolkit/panels/ComponentBlinker.h"
#include "gui/toolkit/panels/SolidComponent.h"
#include "gui/toolkit/rows/SettingsWatcher.h"
#include "gui/toolkit/rows/TarvButtonPropertyComponent.h"

#include <functional>
#include <memory>
#include <vector>

class RootWindowController;
class SubPanelPropertyComponent;
class TarvLabel;

// The devices in the network, of all protocols, sorted by name. Those that the user hides stand on a page of
// their own. Above and below the devices there is room for other things. It lies in a scroll box.
// Message thread only.
class NetMIDIHostList : public SolidComponent,
                        private NetMIDIHostEntryProvider::Listener,
                        private TarvButtonPropertyComponent::Listener
{
public:
    using Providers = std::vector<std::unique_ptr<NetMIDIHostEntryProvider>>;

    static Providers createProviders();

    // The pages that it opens go to the controller.
    NetMIDIHostList (RootWindowController& pages, Providers protocols);
    ~NetMIDIHostList() override;

    void addHeaderComponent (std::unique_ptr<juce::Component> header);
    // A row below the devices that leads to something else.
    SubPanelPropertyComponent* addLink (const juce::String& text, std::function<void()> onClick);

    // Devices are shown from the one to the other.
    void start();
    void stop();

    // After settings were read.
    void refresh();

    // Scrolls to what stands above the devices, but not away from a device that has just begun to wait for
    // the user.
    void revealHeaders();

    // Opens the page of a device, as a click on its row does. False when there is no such row.
    bool showDetailsByName (const Tarv::BString& persistentId);

    // The row of this device in this protocol; null when there is none.
    const NetMIDIHostEntry* findEntry (const Tarv::BString& protocolId, const Tarv::BString& name) const;

    // Sorted; also those that are hidden or fade away.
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
    void coverTwins(); // A device shows once, whatever protocols it speaks.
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
    std::unique_ptr<TarvLabel> emptyLabel;
    SubPanelPropertyComponent* hiddenDevicesRow = nullptr; // a link, from the first hidden device on
    SafePointer<SolidComponent> hiddenDevicesPage;
    SafePointer<juce::Component> entryToReveal; // It stays in view for a moment, whatever comes above it.
    juce::uint32 revealTime = 0;
    bool headersToReveal = false;
    ComponentBlinker fastBlinker{ { 1.0f, 0.6f, 0.3f } };
    ComponentBlinker slowBlinker{ { 1.0f, 0.6f, 0.8f } };
    bool running = false;
    bool placing = false;
    bool updatePending = false;
    SettingsWatcher preferences{ [this] { requestUpdate(); } }; // which protocol stands for a device
};
