#include "qtmnp/hub/NetMidiDevices.h"

namespace Tr
{

std::vector<NetMidiDevices::Device> NetMidiDevices::getAll (bool activeOnly) const
{
    const Lock hold (lock);
    std::vector<Device> result;
    for (const auto& [peer, device] : devices)
        if (! activeOnly || device->isActive())
            result.push_back (device);
    return result;
}

NetMidiDevices::Device NetMidiDevices::find (const PeerKey& peer) const
{
    const Lock hold (lock);
    const auto found = devices.find (peer);
    return found == devices.end() ? nullptr : found->second;
}

NetMidiDevices::Device NetMidiDevices::findById (const Tarv::BString& portId) const
{
    for (const auto& device : getAll (false))
        if (device->portId() == portId)
            return device;
    return nullptr;
}

NetMidiDevices::Device NetMidiDevices::getOrCreate (const NetMidiDev::Peer& peer, NetMidiOwner& owner)
{
    const Lock hold (lock);
    auto& device = devices[peer.identity.peer];
    if (device == nullptr)
        device = std::make_shared<NetMidiDev> (owner, peer);
    return device;
}

} // namespace Tr
