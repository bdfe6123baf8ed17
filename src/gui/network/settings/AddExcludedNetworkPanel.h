#pragma once

#include "gui/toolkit/rows/TarvButtonPropertyComponent.h"
#include "gui/toolkit/stack/ToolbarSubWindowContent.h"

class NetMidiServerSettingsContent;

// The page "Exclude Network". It lists the networks of this computer, and passes the one that the user clicks
// to the page of the network settings.
class AddExcludedNetworkPanel : public ToolbarSubWindowContent, private TarvButtonPropertyComponent::Listener
{
public:
    // `networks` that are in `excluded` are shown, but can't be chosen.
    AddExcludedNetworkPanel (NetMidiServerSettingsContent& settingsPage, const juce::StringArray& networks,
                             const juce::StringArray& excluded);
    ~AddExcludedNetworkPanel() override;

    // Returns the broadcast address of each network.
    static juce::StringArray findNetworks();

private:
    void createTopBar() override;
    void buttonPropertyClicked (TarvButtonPropertyComponent* row) override;

    const SafePointer<NetMidiServerSettingsContent> page;
    const juce::StringArray localNetworks, excludedNetworks;
};
