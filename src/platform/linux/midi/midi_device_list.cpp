#include "platform/linux/midi/midi_device_list.h"

#include "platform/lock.h"

#include <algorithm>
#include <cstdio>
#include <iterator>
#include <string_view>
#include <utility>

namespace platform
{

namespace
{

// Whether the JACK port only represents a port that exists without the server, such as a port of ALSA or of a
// hub.
bool isBridged (const ServerPort& port)
{
    constexpr std::string_view beginnings[] = { "alsa_pcm:", "alsa_midi:",   "in-hw-",   "out-hw-",
                                                "a2j:",      "Midi-Bridge:", "TarvNet:", "TarvNet-" };
    const auto fits = [&] (std::string_view text)
    {
        return std::any_of (std::begin (beginnings), std::end (beginnings),
                            [&] (std::string_view beginning) { return text.starts_with (beginning); });
    };
    return fits (port.name) || std::any_of (port.aliases.begin(), port.aliases.end(), fits);
}

} // namespace

std::optional<RawMidiPort> findRawPort (const ServerPort& port)
{
    for (const auto& alias : port.aliases)
    {
        RawMidiPort found;
        found.jackName = port.name;
        if (std::sscanf (alias.c_str(), "%*[a-z]-hw-%d-%d-%d-", &found.card, &found.device, &found.port) == 3)
            return found;
    }
    return std::nullopt;
}

std::string MidiDeviceList::makeName (const ServerPort& port)
{
    const auto& full = port.identity();
    for (const std::string_view ending : { ":midi/capture_", ":midi/playback_" })
    {
        const auto at = full.rfind (ending);
        if (port.aliases.empty() || at == std::string::npos || at == 0)
            continue;
        const auto number = full.substr (at + ending.size());
        if (number.empty() || number.find_first_not_of ("0123456789") != std::string::npos)
            continue;
        return number == "1" || number == "0" ? full.substr (0, at) : full.substr (0, at) + " " + number;
    }
    return full;
}

bool MidiDeviceList::update (const std::vector<ServerPort>& all)
{
    std::vector<ServerPort> own;
    std::vector<RawMidiPort> rawNow;
    for (const auto& port : all)
    {
        if (auto found = findRawPort (port))
            rawNow.push_back (std::move (*found));
        else if (! isBridged (port))
            own.push_back (port);
    }

    const Lock hold (lock);
    const bool isRawNew = rawNow != std::exchange (raw, rawNow);
    return updateDevices (own) || isRawNew;
}

bool MidiDeviceList::updateDevices (const std::vector<ServerPort>& ports)
{
    const auto isKnown = [this] (const ServerPort& port) REQUIRES (lock)
    {
        return std::any_of (entries.begin(), entries.end(),
                            [&] (const Entry& entry) {
                                return entry.identity == port.identity()
                                       && entry.device.jackName == port.name;
                            });
    };
    const auto present = std::count_if (entries.begin(), entries.end(),
                                        [] (const Entry& entry) { return ! entry.device.jackName.empty(); });
    if (static_cast<size_t> (present) == ports.size() && std::all_of (ports.begin(), ports.end(), isKnown))
        return false;

    // Ports that stay come first, so that no new port takes their entries.
    std::vector<const ServerPort*> others;
    for (auto& entry : entries)
        entry.isTaken = false;
    for (const auto& port : ports)
    {
        if (isKnown (port))
            entryFor (port.identity(), port.name).isTaken = true;
        else
            others.push_back (&port);
    }
    for (auto& entry : entries)
        if (! entry.isTaken)
            entry.device.jackName.clear();
    for (const auto* port : others)
    {
        auto& entry = entryFor (port->identity(), "");
        entry.device.name = makeName (*port);
        entry.device.jackName = port->name;
        entry.isTaken = true;
    }
    return true;
}

MidiDeviceList::Entry& MidiDeviceList::entryFor (const std::string& identity, const std::string& jackName)
{
    int equal = 0;
    for (auto& entry : entries)
    {
        if (entry.identity != identity)
            continue;
        ++equal;
        if (! entry.isTaken && entry.device.jackName == jackName)
            return entry;
    }

    Entry entry;
    entry.identity = identity;
    entry.device.id = "jack:" + identity + (equal == 0 ? "" : " #" + std::to_string (equal + 1));
    return entries.emplace_back (std::move (entry));
}

std::vector<MidiDevice> MidiDeviceList::present() const
{
    const Lock hold (lock);
    std::vector<MidiDevice> result;
    for (const auto& entry : entries)
        if (! entry.device.jackName.empty())
            result.push_back (entry.device);
    return result;
}

std::optional<MidiDeviceList::Device> MidiDeviceList::find (const std::string& id) const
{
    const Lock hold (lock);
    for (const auto& entry : entries)
        if (entry.device.id == id && ! entry.device.jackName.empty())
            return entry.device;
    return std::nullopt;
}

std::vector<RawMidiPort> MidiDeviceList::rawPorts() const
{
    const Lock hold (lock);
    return raw;
}

} // namespace platform
