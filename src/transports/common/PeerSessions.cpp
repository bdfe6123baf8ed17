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
           && one.getLocal().getOwnName() == other.getLocal().getOwnName();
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
        if (device.get() != &session && isSamePeer (*device, session))
            return device;
    return nullptr;
}

PeerKey identifyNewcomer (const NetMIDIFactoryBase& hosts, const NetMIDIFactoryBase* clients,
                          const NetMIDIDeviceIdentity& newcomer, const Tarv::BString& endpoint,
                          const std::function<bool (const NetMIDIDeviceBase&)>& isStanding,
                          const std::function<PeerProof (const NetMIDIDeviceBase&)>& getProof)
{
    std::vector<PeerKey> others;
    const auto saysTheSame = [&] (const NetMIDIDeviceBase& session)
    {
        const auto known = session.getRemote();
        return Peers::instance()->isCalled (session.getPeerKey(), newcomer.getOwnName(), known.getOwnName())
               && (known.instanceId.isEmpty() || newcomer.instanceId.isEmpty()
                   || known.instanceId == newcomer.instanceId);
    };
    // A computer may have a session with each endpoint, and one that this computer has begun.
    const auto isDoubted = [&] (const NetMIDIFactoryBase& family, const NetMIDIDeviceBase& session)
    {
        return (&family == &hosts && session.getLocal().getOwnName() == endpoint)
               || ! session.getRemote().isAtHostOf (newcomer.addresses);
    };
    const auto findStanding = [&] (const auto& isMeant) -> Device
    {
        for (const auto* family : { &hosts, clients })
            if (family != nullptr)
                for (const auto& session : family->getDevices())
                    if (isStanding (*session)
                        && std::find (others.begin(), others.end(), session->getPeerKey()) == others.end()
                        && isMeant (*session) && isDoubted (*family, *session))
                        return session;
        return nullptr;
    };

    for (;;)
    {
        const auto peer = hosts.findPeer (newcomer, others);
        auto standing = findStanding ([&] (const NetMIDIDeviceBase& session)
                                      { return getProof (session) == PeerProof::isPeer; });
        const bool isShown = standing != nullptr;
        if (! isShown)
            standing = findStanding ([&] (const NetMIDIDeviceBase& session)
                                     { return session.getPeerKey() == peer || saysTheSame (session); });
        if (standing == nullptr)
            return peer;
        const auto known = standing->getPeerKey();
        switch (standing->judgeNewcomer (standing->playsAt (newcomer.addresses)
                                         || getProof (*standing) != PeerProof::none))
        {
            case Newcomer::isUnclear:
                return {};
            case Newcomer::isAnother:
                if (standing->mayCallTwice (newcomer))
                    return {};
                others.push_back (known);
                break;
            case Newcomer::takesOver:
                if (isShown)
                    Peers::instance()->setName (known, newcomer.getOwnName());
                standing->disconnect (true, NetMIDIDeviceBase::connectionDropped, {});
                return known;
        }
    }
}

NetMIDIFactoryBase::Devices
collectDevices (const NetMIDIFactoryBase& clients, const NetMIDIFactoryBase& hosts,
                const std::function<SessionProgress (const NetMIDIDeviceBase&)>& progressOf)
{
    NetMIDIFactoryBase::Devices list;
    const auto add = [&] (const NetMIDIFactoryBase& family, bool isHost)
    {
        for (const auto& device : family.getDevices())
            if ((! device->attachedToLocalPort || (isHost && device->isAwaitingAcceptance()))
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
