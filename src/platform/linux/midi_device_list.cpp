#include "platform/linux/midi_device_list.h"

#include <algorithm>
#include <string_view>

namespace platform
{

namespace
{

const std::string& identityOf (const JackMidi::PhysicalPort& port)
{
    return port.alias.empty() ? port.name : port.alias;
}

} // namespace

std::string MidiDeviceList::makeName (const JackMidi::PhysicalPort& port)
{
    const auto& full = identityOf (port);
    for (const std::string_view ending : { ":midi/capture_", ":midi/playback_" })
    {
        const auto at = full.rfind (ending);
        if (port.alias.empty() || at == std::string::npos || at == 0)
            continue;
        const auto number = full.substr (at + ending.size());
        if (number.empty() || number.find_first_not_of ("0123456789") != std::string::npos)
            continue;
        return number == "1" || number == "0" ? full.substr (0, at) : full.substr (0, at) + " " + number;
    }
    return full;
}

bool MidiDeviceList::update (const std::vector<JackMidi::PhysicalPort>& ports)
{
    const std::lock_guard hold (lock);
    const auto isKnown = [this] (const JackMidi::PhysicalPort& port)
    {
        return std::any_of (entries.begin(), entries.end(),
                            [&] (const Entry& entry) {
                                return entry.identity == identityOf (port)
                                       && entry.device.jackName == port.name;
                            });
    };
    const auto present = std::count_if (entries.begin(), entries.end(),
                                        [] (const Entry& entry) { return ! entry.device.jackName.empty(); });
    if (static_cast<size_t> (present) == ports.size() && std::all_of (ports.begin(), ports.end(), isKnown))
        return false;

    // First those that stay, so that no new port takes their place.
    std::vector<const JackMidi::PhysicalPort*> others;
    for (auto& entry : entries)
        entry.isTaken = false;
    for (const auto& port : ports)
    {
        if (isKnown (port))
            entryFor (identityOf (port), port.name).isTaken = true;
        else
            others.push_back (&port);
    }
    for (auto& entry : entries)
        if (! entry.isTaken)
            entry.device.jackName.clear();
    for (const auto* port : others)
    {
        auto& entry = entryFor (identityOf (*port), "");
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
    const std::lock_guard hold (lock);
    std::vector<MidiDevice> result;
    for (const auto& entry : entries)
        if (! entry.device.jackName.empty())
            result.push_back (entry.device);
    return result;
}

std::optional<MidiDeviceList::Device> MidiDeviceList::find (const std::string& id) const
{
    const std::lock_guard hold (lock);
    for (const auto& entry : entries)
        if (entry.device.id == id && ! entry.device.jackName.empty())
            return entry.device;
    return std::nullopt;
}

} // namespace platform
