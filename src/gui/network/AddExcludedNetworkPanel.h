#pragma once

#include "gui/toolkit/rows/TarvButtonPropertyComponent.h"
#include "gui/toolkit/stack/ToolbarSubWindowContent.h"

class NetMidiServerSettingsContent;

// The page "Exclude Network": a click on one of the networks of this computer hands it to the page of the
// network settings.
class AddExcludedNetworkPanel : public ToolbarSubWindowContent, private TarvButtonPropertyComponent::Listener
{
public:
    // Those that are excluded already can't be chosen.
    AddExcludedNetworkPanel (NetMidiServerSettingsContent& settingsPage, const juce::StringArray& networks,
                             const juce::StringArray& excluded);
    ~AddExcludedNetworkPanel() override;

    // The broadcast address of each network.
    static juce::StringArray findNetworks();

private:
    void createTopBar() override;
    void buttonPropertyClicked (TarvButtonPropertyComponent* row) override;

    const SafePointer<NetMidiServerSettingsContent> page;
    const juce::StringArray localNetworks, excludedNetworks;
};
