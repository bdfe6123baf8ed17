#pragma once

#include "foundation/BString.h"
#include "platform/winmm.h"

#include <cstdint>
#include <optional>

namespace Tr
{

// What the system tells of one of its MIDI devices.
struct WinDevice
{
    Tarv::BString name;
    Tarv::BString interfaceId; // the path of the device interface: no two devices have the same
    Tarv::BString portId;      // of the USB device that the port belongs to
};

// How the registry names the USB device behind an interface path.
struct UsbDevice
{
    Tarv::BString name;
    Tarv::BString portId;
};

int countWinDevices (bool isInput);

// None for a device that can't be described. It is left out of the list of ports.
std::optional<WinDevice> describeWinDevice (bool isInput, uint32_t id);
std::optional<uint32_t> findWinDevice (bool isInput, const Tarv::BString& interfaceId);

// Only of USB devices of the audio class.
std::optional<UsbDevice> findUsbDevice (const Tarv::BString& interfaceId);

// The text for a failed call, behind its prefix.
Tarv::BString winErrorText (bool isInput, MMRESULT code, const Tarv::BString& prefix);

} // namespace Tr
