#pragma once

#include "platform/linux/jack_midi.h"
#include "platform/midi_ports.h"

#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace platform
{

// The MIDI devices of one direction that were seen in this run. A device keeps its id, also while it is away.
// Any thread may call.
class MidiDeviceList
{
public:
    struct Device : MidiDevice
    {
        std::string jackName; // of its port now; empty while it is away
    };

    // Takes over the ports that the server has now. False when nothing changed.
    bool update (const std::vector<JackMidi::PhysicalPort>&);

    std::vector<MidiDevice> present() const;
    std::optional<Device> find (const std::string& id) const; // none for a device that is away

    static std::string makeName (const JackMidi::PhysicalPort&);

private:
    struct Entry
    {
        std::string identity; // the port's alias, or its name without one
        Device device;
        bool isTaken = false; // while the list is updated
    };

    Entry& entryFor (const std::string& identity, const std::string& jackName);

    mutable std::mutex lock;
    std::vector<Entry> entries;
};

} // namespace platform
