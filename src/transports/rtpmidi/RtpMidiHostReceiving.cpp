#include "foundation/ErrorMessageCallback.h"
#include "transports/common/PeerSessions.h"
#include "transports/rtpmidi/RtpMidiClientFactory.h"
#include "transports/rtpmidi/RtpMidiHost.h"
#include "transports/rtpmidi/RtpMidiHostDevice.h"
#include "transports/rtpmidi/RtpMidiHostFactory.h"

// What an endpoint of this computer does with the datagrams that it gets.
namespace Tr
{

using Tarv::BNetAddress;
using Tarv::BString;
using Bytes = std::span<const uint8_t>;

void RtpMidiHost::handleDatagram (Bytes datagram, const BNetAddress& sender, bool onDataPort)
{
    if (const auto session = bindings.find (onDataPort ? toControlPort (sender) : sender))
        static_cast<RtpMidiHostDevice&> (*session).receiveDatagram (datagram, sender, onDataPort);
    else
        handleOutsideSession (datagram, sender, onDataPort);
}

void RtpMidiHost::answer (RtpMidiPacket::Command command, uint32_t token, const BNetAddress& sender,
                          bool onDataPort)
{
    if (! mayAnswerStranger (family.now()))
        return;
    RtpMidiPacket packet;
    packet.makeSessionCommand (command, token, 0, {});
    logRtpMidiPacket (getName(), false, packet.data(), sender);
    send (onDataPort ? toControlPort (sender) : sender, packet.data(), onDataPort);
}

void RtpMidiHost::handleOutsideSession (Bytes datagram, const BNetAddress& sender, bool onDataPort)
{
    const auto command = readSessionPacket (datagram);
    if (! command || isTruncated (datagram))
        return;
    const auto ownName = getName(), address = sender.toIPString (0);
    logRtpMidiPacket (ownName, true, datagram, sender);
    switch (*command)
    {
        case RtpMidiPacket::clockSync:
        case RtpMidiPacket::bitrateLimit:
        case RtpMidiPacket::feedback:
            return answer (RtpMidiPacket::bye, 0, sender, onDataPort);
        case RtpMidiPacket::bye:
            return;
        case RtpMidiPacket::accepted:
        case RtpMidiPacket::rejected:
            Tarv::logInfo ("RTP-MIDI: Host '%s': RX unexpected %s outside session from %s", ownName.c_str(),
                           readSessionCommand (datagram).name.c_str(), address.c_str());
            return;
        case RtpMidiPacket::invitation:
            break;
        default:
            Tarv::logInfo ("RTP-MIDI: Host '%s': RX unsupported command outside session from %s: %s",
                           ownName.c_str(), address.c_str(), describeRtpMidiPacket (datagram).c_str());
            return;
    }

    // A refusal would make peers forget this computer.
    if (! family.isStarted())
        return;
    const auto invitation = readSessionCommand (datagram);
    if (! onDataPort && ! invitation.name.isEmpty())
        return handleInvitation (datagram, sender);
    Tarv::logInfo ("RTP-MIDI: Host '%s': received invitation %s --> reject.", ownName.c_str(),
                   onDataPort ? "without prior Invitation on control port" : "with empty remote name");
    answer (RtpMidiPacket::rejected, invitation.token, sender, onDataPort);
}

// A peer invites along all ways to this computer. One of them is enough, and whoever has listened to his
// invitation gets no answer.
bool RtpMidiHost::isRepeated (const RtpMidiSessionCommand& invitation) const
{
    const auto ownName = getName();
    for (const auto& device : family.getDevices())
    {
        const auto& session = static_cast<RtpMidiHostDevice&> (*device);
        if (! session.deleted && session.getState() != RtpMidiState::Idle && session.isHeard()
            && session.getRemote().goesBy (invitation.name) && session.getLocal().getVisibleName() == ownName
            && session.hasToken (invitation.token))
            return true;
    }
    return false;
}

// The session that the sender had before; not one whose peer is still there, wherever else he is.
RtpMidiHost::Session RtpMidiHost::findSession (const RtpMidiSessionCommand& invitation,
                                               const BNetAddress& sender) const
{
    const auto ownName = getName();
    Session known;
    for (const auto& device : family.getDevices())
    {
        const auto session = std::static_pointer_cast<RtpMidiHostDevice> (device);
        const auto remote = session->getRemote();
        if (session->deleted || remote.getVisibleName() != invitation.name
            || session->getLocal().getVisibleName() != ownName)
            continue;
        const bool isIdle = session->getState() == RtpMidiState::Idle;
        if (! isIdle && session->isHeard())
            continue;
        if (remote.addresses.contains (sender) || session->hasToken (invitation.token)
            || session->hasPeerSsrc (invitation.ssrc))
            return session;
        if (isIdle && known == nullptr)
            known = session;
    }
    return known;
}

RtpMidiHost::Session RtpMidiHost::makeSession (const RtpMidiSessionCommand& invitation,
                                               const BNetAddress& sender)
{
    NetMIDIDeviceIdentity remote, local;
    remote.displayName = invitation.name;
    remote.addresses.add (sender);
    local.name = local.displayName = getName();
    return std::static_pointer_cast<RtpMidiHostDevice> (
        family.updateDiscoveredDevice (true, remote, local, false));
}

void RtpMidiHost::handleInvitation (Bytes datagram, const BNetAddress& sender)
{
    const auto invitation = readSessionCommand (datagram);
    if (isRepeated (invitation))
        return;

    const NetMIDIFactoryBase::ChangeBatch batch (family);
    auto session = findSession (invitation, sender);
    if (session != nullptr && session->isAskingPeer())
        return; // He repeats it, and by then it is known.
    if (session == nullptr)
        session = makeSession (invitation, sender);
    if (session == nullptr)
        return;

    const NetMIDIDeviceBase::ChangeBatch sessionBatch (*session);
    session->setHost (shared_from_this());
    Tarv::BList<BNetAddress> addresses;
    addresses.add (sender);
    session->setAddresses (addresses);
    if (const auto client = findSessionOfPeer (*RtpMidiClientFactory::getInstance(), *session))
        addresses = session->adoptNames (client->getRemote(), sender);
    session->reportPresence (true);
    Tarv::logInfo ("RTP-MIDI: Host '%s': add IP for remote client '%s': %s", getName().c_str(),
                   session->getRemote().getPlainName().c_str(), sender.toIPString (0).c_str());
    bind (session, addresses);
    session->receiveDatagram (datagram, sender, false);
}

} // namespace Tr
