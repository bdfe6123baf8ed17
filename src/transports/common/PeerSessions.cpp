#include "transports/common/PeerSessions.h"

#include <algorithm>

namespace Tr
{

using Device = NetMIDIFactoryBase::Device;

namespace
{

bool isSamePeer (const NetMIDIDeviceBase& one, const NetMIDIDeviceBase& other)
{
    return one.getPeerKey() && one.getPeerKey() == other.getPeerKey()
           && one.getLocal().getVisibleName() == other.getLocal().getVisibleName();
}

// Null when both stay.
const Device* findSurplus (const Device& one, const Device& other,
                           const std::function<SessionProgress (const NetMIDIDeviceBase&)>& progressOf)
{
    const auto a = progressOf (*one), b = progressOf (*other);
    if (a.isEnding || b.isEnding)
        return a.isEnding ? &one : &other;
    if (a.state != b.state)
        return a.state < b.state ? &one : &other;
    if (a.state != 0)
        return nullptr;
    if (a.isIncoming != b.isIncoming)
        return a.isIncoming ? &one : &other;
    return a.lastSeen < b.lastSeen ? &one : &other;
}

} // namespace

Device findSessionOfPeer (const NetMIDIFactoryBase& family, const NetMIDIDeviceBase& session)
{
    for (const auto& device : family.getDevices())
        if (! device->deleted && device.get() != &session && isSamePeer (*device, session))
            return device;
    return nullptr;
}

NetMIDIFactoryBase::Devices
collectDevices (const NetMIDIFactoryBase& clients, const NetMIDIFactoryBase& hosts,
                const std::function<SessionProgress (const NetMIDIDeviceBase&)>& progressOf)
{
    NetMIDIFactoryBase::Devices list;
    const auto add = [&] (const NetMIDIFactoryBase& family, bool isHost)
    {
        for (const auto& device : family.getDevices())
            if (! device->deleted
                && (! device->attachedToLocalPort || (isHost && device->isAwaitingAcceptance()))
                && (device->present || (device->manual && ! isHost) || device->isWanted()))
                list.push_back (device);
    };
    add (clients, false);
    add (hosts, true);

    NetMIDIFactoryBase::Devices surplus;
    const auto isSurplus = [&] (const Device& device)
    { return std::find (surplus.begin(), surplus.end(), device) != surplus.end(); };
    for (auto one = list.begin(); one != list.end(); ++one)
        for (auto other = one + 1; other != list.end(); ++other)
            if (! isSurplus (*one) && ! isSurplus (*other) && ! (*one)->manual && ! (*other)->manual
                && isSamePeer (**one, **other))
                if (const auto* const dropped = findSurplus (*one, *other, progressOf))
                    surplus.push_back (*dropped);
    std::erase_if (list, isSurplus);
    return list;
}

Tarv::BString makeWebPageURL (const NetMIDIDeviceIdentity& box)
{
    if (box.addresses.isEmpty() || ! box.addresses[0].isIP())
        return {};
    const auto& address = box.addresses[0];
    const auto host = address.name.isEmpty() ? address.toNumericString() : address.name;
    return "http://" + (address.isIPv6() && address.name.isEmpty() ? "[" + host + "]" : host) + "/";
}

} // namespace Tr
