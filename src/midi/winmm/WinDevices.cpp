#include "midi/winmm/WinDevices.h"

#include "midi/ports/PortNames.h"
#include "platform/registry.h"

#include <vector>

namespace Tr
{

using Tarv::BString;

namespace
{

BString readInterfaceId (bool isInput, uint32_t id)
{
    const auto query = isInput ? midiInMessage : midiOutMessage;
    uint32_t size = 0;
    if (query (id, DRV_QUERYDEVICEINTERFACESIZE, reinterpret_cast<uintptr_t> (&size), 0) != 0 || size < 1
        || size > 9999)
        return {};

    std::vector<char16_t> path (size / sizeof (char16_t) + 1);
    if (query (id, DRV_QUERYDEVICEINTERFACE, reinterpret_cast<uintptr_t> (path.data()), size) != 0)
        return {};
    const BString result (path.data(), static_cast<int> (path.size()));
    return result.length() <= 2 ? BString() : result;
}

BString registryText (const BString& key, const char* name)
{
    return platform::registryText (platform::HKEY_LOCAL_MACHINE, key.c_str(), name).value_or ("");
}

} // namespace

int countWinDevices (bool isInput)
{
    return static_cast<int> (isInput ? midiInGetNumDevs() : midiOutGetNumDevs());
}

std::optional<WinDevice> describeWinDevice (bool isInput, uint32_t id)
{
    MIDICAPS caps{};
    if ((isInput ? midiInGetDevCapsW : midiOutGetDevCapsW) (id, &caps, sizeof (caps)) != 0)
        return std::nullopt;
    WinDevice device;
    device.name = BString (caps.name, std::size (caps.name)).trim();
    if (device.name.isEmpty())
        return std::nullopt;

    if (id != MIDI_MAPPER)
        device.interfaceId = readInterfaceId (isInput, id);
    if (const auto usb = findUsbDevice (device.interfaceId))
    {
        device.portId = usb->portId;
        if (! usb->name.isEmpty())
            device.name = usb->name;
    }
    device.name = stripNumberPrefix (device.name);
    return device;
}

std::optional<uint32_t> findWinDevice (bool isInput, const BString& interfaceId)
{
    for (int id = 0, count = countWinDevices (isInput); id < count; ++id)
        if (const auto device = describeWinDevice (isInput, static_cast<uint32_t> (id));
            device && device->interfaceId == interfaceId)
            return id;
    return std::nullopt;
}

std::optional<UsbDevice> findUsbDevice (const BString& interfaceId)
{
    const BString prefix ("\\\\?\\usb#");
    if (! interfaceId.startsWith (prefix.c_str(), true))
        return std::nullopt;
    auto position = prefix.length();
    const auto deviceKey = interfaceId.nextToken (&position, '#');
    const auto instanceKey = interfaceId.nextToken (&position, '#');
    if (deviceKey.isEmpty() || instanceKey.isEmpty())
        return std::nullopt;

    const auto device = "SYSTEM\\CurrentControlSet\\Enum\\USB\\" + deviceKey;
    const auto instance = device + "\\" + instanceKey;
    if (! registryText (instance, "Service").equals ("usbaudio", true))
        return std::nullopt;
    UsbDevice result;
    result.name = registryText (instance, "FriendlyName").trim();

    // The device that the port is part of knows its serial number, which stays when the plug changes.
    const auto cut = device.lastIndexOfChar ('&');
    if (cut < 0)
        return result;
    const auto parent = device.substring (0, cut);
    for (const auto& serial : platform::registrySubkeys (platform::HKEY_LOCAL_MACHINE, parent.c_str()))
    {
        const auto start = registryText (parent + "\\" + serial.c_str(), "ParentIdPrefix");
        if (start.isEmpty() || ! instanceKey.startsWith (start.c_str(), true))
            continue;
        result.portId = serial;
        break;
    }
    return result;
}

BString winErrorText (bool isInput, MMRESULT code, const BString& prefix)
{
    BString text ("It seems that the MIDI port is already open in another application.");
    if (code != MMSYSERR_ALLOCATED)
    {
        char16_t buffer[256] = {};
        const auto find = isInput ? midiInGetErrorTextW : midiOutGetErrorTextW;
        text =
            find (code, buffer, std::size (buffer)) == 0 ? BString (buffer) : BString ("Unspecified error");
    }
    return prefix.isEmpty() ? text : prefix + "\r\n" + text;
}

} // namespace Tr
