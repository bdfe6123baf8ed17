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

    void rowGone() override { entry = nullptr; }

private:
    bool isDecided (bool accept) const override;
    void decide (bool accept, bool isOn) override;

    NetMIDIDeviceEntry* entry;
    TarvLabel* addressLabel;
    MultilineLabel* infoText;
};
