#pragma once

#include "netmidi/peers/NetMIDIDeviceIdentity.h"

// What the page of a device says about it. Empty texts are not shown.
struct DeviceInfoTexts
{
    DeviceInfoTexts (const Tr::NetMIDIDeviceIdentity& remote, bool isManual);

    Tarv::BString address; // in one line
    Tarv::BString more;
};
