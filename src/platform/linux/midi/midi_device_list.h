#pragma once

#include "platform/lock.h"
#include "platform/midi_ports.h"

#include <optional>
#include <string>
#include <vector>

namespace platform
{

// A MIDI port at the JACK server, as the server describes it.
struct ServerPort
{
    std::string name;
    std::vector<std::string> aliases;

    // Returns the name that is still the same when the device has been unplugged and comes back.
    const std::string& identity() const { return aliases.empty() ? name : aliases.front(); }
};

// A device of the kernel that the server has opened for itself, with its numbers in the kernel.
struct RawMidiPort
{
    int card = 0, device = 0, port = 0;
    std::string jackName;

    bool operator== (const RawMidiPort&) const = default;
};

std::optional<RawMidiPort> findRawPort (const ServerPort&);

// The devices of one direction that were seen at the server since this program started. A device keeps its id
// while it is absent. Thread-safe.
class MidiDeviceList
{
public:
    struct Device : MidiDevice
    {
        std::string jackName; // of its port now; empty while the device is absent
    };

    // Updates the list from the ports that the server has now. Returns false if nothing changed.
    bool update (const std::vector<ServerPort>&);

    std::vector<MidiDevice> present() const;
    std::optional<Device> find (const std::string& id) const; // none if the device is absent
    std::vector<RawMidiPort> rawPorts() const;

    static std::string makeName (const ServerPort&);

private:
    struct Entry
    {
        std::string identity;
        Device device;
        bool isTaken = false; // by a port of the server; valid only during an update
    };

    bool updateDevices (const std::vector<ServerPort>&) REQUIRES (lock);
    Entry& entryFor (const std::string& identity, const std::string& jackName) REQUIRES (lock);

    mutable Mutex lock;
    std::vector<Entry> entries GUARDED_BY (lock);
    std::vector<RawMidiPort> raw GUARDED_BY (lock);
};

} // namespace platform
