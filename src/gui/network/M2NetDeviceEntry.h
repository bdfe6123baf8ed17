#pragma once

#include "gui/network/NetMIDIDeviceEntry.h"

// The row of a device of Network MIDI 2.0. Where its host wants a password, a page asks the user.
class M2NetDeviceEntry : public NetMIDIDeviceEntry
{
public:
    using NetMIDIDeviceEntry::NetMIDIDeviceEntry;

private:
    void passwordClicked() override;
};
