#pragma once

#include "platform/lock.h"
#include "qtmnp/hub/NetMidiDev.h"

#include <map>
#include <memory>
#include <vector>

namespace Tr
{

// The devices of all peers since the program started. Thread-safe.
class NetMidiDevices
{
public:
    using Device = std::shared_ptr<NetMidiDev>;

    std::vector<Device> getAll (bool activeOnly) const;

    // Null if there is none.
    Device find (const PeerKey&) const;
    Device findById (const Tarv::BString& portId) const;

    // Returns the device of this peer, whichever side connected. If there is none, creates it for `owner`.
    Device getOrCreate (const NetMidiDev::Peer&, NetMidiOwner& owner);

private:
    mutable Mutex lock;
    std::map<PeerKey, Device> devices GUARDED_BY (lock);
};

} // namespace Tr
