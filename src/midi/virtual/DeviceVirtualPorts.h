#pragma once

#include "foundation/BString.h"

#include <cstdint>
#include <map>
#include <mutex>

namespace Tr
{

// The virtual port pairs that network devices made in this run, whatever their protocol. Only those may be
// removed for a device: otherwise a stranger who calls himself "My Synth" could take away the user's own port
// of that name. Any thread may call.
class DeviceVirtualPorts
{
public:
    static DeviceVirtualPorts& instance();

    // True when the pair is there afterwards. One that was there before is not the device's.
    bool addPortPair (const Tarv::BString& name, bool reportErrors);

    // True when a device had made the pair, and it was removed.
    bool removePortPair (const Tarv::BString& name);

private:
    std::mutex lock;
    std::map<Tarv::BString, uint32_t> ports; // the number of the port
};

} // namespace Tr
