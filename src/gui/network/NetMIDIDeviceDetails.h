#pragma once

#include "gui/network/ConnectionDetailsPage.h"

class NetMIDIDeviceEntry;

// The page of a device of any protocol but the own one.
class NetMIDIDeviceDetails : public ConnectionDetailsPage
{
public:
    explicit NetMIDIDeviceDetails (NetMIDIDeviceEntry& shownEntry);

protected:
    void updateInfo() override;
    void buttonClicked (juce::Button* button) override;

private:
    void rowGone() override { entry = nullptr; }

    NetMIDIDeviceEntry* entry;
    TarvLabel* addressLabel;
    ToggleButtonOnOffSlider *autoAcceptSwitch = nullptr, *refuseSwitch = nullptr; // where peers can ask
    ToggleButtonOnOffSlider* hideDiscoverySwitch;
    MultilineLabel* infoText;
};
