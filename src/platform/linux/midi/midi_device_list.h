#pragma once

#include "platform/lock.h"
#include "platform/midi_ports.h"

#include <optional>
#include <string>
#include <vector>

namespace platform
{

// A MIDI port at the JACK server, as that one tells of it.
struct ServerPort
{
    std::string name;
    std::vector<std::string> aliases;

    // What stays when the device was away.
    const std::string& identity() const { return aliases.empty() ? name : aliases.front(); }
};

// A device of the kernel that the server has opened for itself, by its numbers there.
struct RawMidiPort
{
    int card = 0, device = 0, port = 0;
    std::string jackName;

    bool operator== (const RawMidiPort&) const = default;
};

std::optional<RawMidiPort> findRawPort (const ServerPort&);

// The devices of one direction that were seen at the server in this run. A device keeps its id, also while it
// is away. Any thread may call.
class MidiDeviceList
{
public:
    struct Device : MidiDevice
    {
        std::string jackName; // of its port now; empty while it is away
    };

    // Takes over the ports that the server has now. False when nothing changed.
    bool update (const std::vector<ServerPort>&);

    std::vector<MidiDevice> present() const;
    std::optional<Device> find (const std::string& id) const; // none for a device that is away
    std::vector<RawMidiPort> rawPorts() const;

    static std::string makeName (const ServerPort&);

private:
    struct Entry
    {
        std::string identity;
        Device device;
        bool isTaken = false; // while the list is updated
    };

    bool updateDevices (const std::vector<ServerPort>&) REQUIRES (lock);
    Entry& entryFor (const std::string& identity, const std::string& jackName) REQUIRES (lock);

    mutable Mutex lock;
    std::vector<Entry> entries GUARDED_BY (lock);
    std::vector<RawMidiPort> raw GUARDED_BY (lock);
};

} // namespace platform
