#include "gui/network/details/SessionTexts.h"

#include "netmidi/devices/NetMIDIFactoryBase.h"
#include "netmidi/peers/NetworkProtocol.h"
#include "qtmnp/hub/NetMidiManagerImpl.h"

using Tarv::BString;
using Tr::M2NetDevice;
using Tr::RtpMidiDevice;

// Whether discovery sees the peer with this protocol.
static bool speaks (const BString& protocol, const Tr::PeerKey& peer)
{
    if (protocol == Tr::NetworkProtocol::own)
    {
        const auto* const manager = Tr::NetMidiManagerImpl::getExisting();
        return manager != nullptr && manager->isInDirectory (peer);
    }
    bool isFound = false;
    Tr::NetMIDIFactoryBase::families().callOldestFirst (
        [&] (const Tr::NetMIDIFactoryBase& family)
        {
            if (family.hasEndpoints || protocol != family.protocolId())
                return;
            for (const auto& device : family.getDevices())
                isFound |= device->present && ! device->deleted && device->getPeerKey() == peer;
        });
    return isFound;
}

BString SessionTexts::protocols (const BString& shownProtocol, const Tr::PeerKey& peer)
{
    auto text = "Protocol: " + Tr::protocolDisplayName (shownProtocol);
    const auto* const shown = Tr::findNetworkProtocol (shownProtocol);
    if (! peer || shown == nullptr || ! shown->isPreferable)
        return text;
    for (const auto& protocol : Tr::networkProtocols)
        if (&protocol != shown && protocol.isPreferable && speaks (protocol.id, peer))
            text += BString (", ") + protocol.name;
    return text;
}

static BString averageLatency (int microseconds)
{
    return BString::format ("Average Latency: %d.%03dms", microseconds / 1000, microseconds % 1000);
}

// The number is only useful while some replies arrive. From 10 on, it isn't shown.
static BString missedReplies (int count)
{
    return count >= 1 && count <= 9 ? BString::format (" (missed %d ping replies)", count) : BString();
}

BString SessionTexts::latency (const M2NetDevice::SessionInfo& session)
{
    const bool isConnected =
        session.state == M2NetDevice::Connected || session.state == M2NetDevice::Resetting;
    if (! session.isProbing)
        return isConnected && session.averageLatency != 0 ? averageLatency (session.averageLatency)
                                                          : "Click here to measure latency";
    return (session.averageLatency != 0 ? averageLatency (session.averageLatency)
                                        : "Average Latency: waiting for ping reply...")
           + missedReplies (session.lostPings);
}

BString SessionTexts::latency (const RtpMidiDevice::SessionInfo& session)
{
    if (session.state != RtpMidiDevice::SessionEstablished || session.averageLatency == 0)
        return {};
    return averageLatency (session.averageLatency) + missedReplies (session.lostSyncs);
}

BString SessionTexts::lostPackets (const M2NetDevice::SessionInfo& session)
{
    return session.state < M2NetDevice::Connected
               ? BString()
               : BString::format ("Lost UMP packets: %d", session.lostPackets);
}

BString SessionTexts::lostPackets (const RtpMidiDevice::SessionInfo& session)
{
    return session.state < RtpMidiDevice::SessionEstablished
               ? BString()
               : BString::format ("Lost packets: %d", session.lostPackets);
}

BString SessionTexts::askForCredentials (int failures, int attempts)
{
    const auto* const wrong = (failures & Tr::M2Net::unknownUser) != 0     ? "username"
                              : (failures & Tr::M2Net::wrongPassword) != 0 ? "password"
                                                                           : nullptr;
    if (wrong == nullptr)
        return "This device wants its password:";
    return BString::format ("The last %s was wrong", wrong)
           + (attempts > 1 ? BString::format (" (attempt %d).", attempts) : BString ("."));
}
