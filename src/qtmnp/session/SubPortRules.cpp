#include "qtmnp/session/SubPortRules.h"

namespace qtmnp
{

namespace
{

constexpr uint16_t bothDirections = QTMNP_SubPort_In | QTMNP_SubPort_Out;

uint16_t directionsOf (int mask)
{
    return static_cast<uint16_t> (mask & bothDirections);
}

} // namespace

void SubPortStep::setPhase (SubPortState::Phase next, uint8_t reason, bool force)
{
    if (state.phase == next && ! force)
        return;
    state.phase = next;
    events.push_back (next == SubPortState::connected    ? Event{ Event::connected }
                      : next == SubPortState::connecting ? Event{ Event::connecting }
                                                         : Event{ Event::disconnected, reason });
}

void SubPortStep::requestOpen (uint16_t directions)
{
    auto wanted = directionsOf (directions);
    if (wanted == 0)
        wanted = directionsOf (state.offered);
    if (wanted == 0)
        wanted = bothDirections;
    if ((state.phase == SubPortState::connected && wanted == state.open)
        || (state.phase == SubPortState::connecting && wanted == state.requested))
        return;

    if (state.phase == SubPortState::disconnected)
        setPhase (SubPortState::connecting, 0, false);
    state.requested = wanted;
    packets.push_back (
        { QTMNP_MT_SubPortOpen, SubPortOpen{ state.type, wanted, state.localIndex, name }.write() });
}

void SubPortStep::grant (uint16_t directions, uint8_t reason)
{
    if (state.requested == 0)
        return; // the peer has closed the port meanwhile

    const auto granted = static_cast<uint16_t> (directions & state.requested);
    setOffered (state.offered | granted, true, QTMNP_SubPort_PortVanished);
    const bool isNew = granted != state.open;
    state.open = granted;
    packets.push_back (
        { QTMNP_MT_SubPortOpenReply, SubPortOpenReply{ state.type, state.portKind, state.offered, granted,
                                                       state.localIndex, state.peerIndex, reason }
                                         .write() });
    setPhase (SubPortState::connected, 0, isNew);
}

void SubPortStep::setOffered (uint16_t directions, bool tellPeer, uint8_t reason)
{
    if (directions == state.offered)
        return;
    state.offered = directions;
    events.push_back ({ Event::offeredChanged });
    if (tellPeer && state.isLocal && state.localIndex != SubPortState::noIndex
        && state.peerIndex != SubPortState::noIndex)
        packets.push_back (
            { QTMNP_MT_SubPortFlags,
              SubPortFlags{ state.type, directions, state.localIndex, state.peerIndex }.write() });

    // A direction that is offered again is requested again.
    bool isIncomplete = directionsOf (directions & state.requested) != directionsOf (directions & state.open);
    const auto left = static_cast<uint16_t> (state.open & directions);
    if (state.phase == SubPortState::connected && left != state.open)
    {
        state.open = left;
        isIncomplete |= directionsOf (left) != 0;
        if (directionsOf (left) == 0)
            closeHere (reason);
        else if (state.isLocal)
            setPhase (SubPortState::connected, 0, true);
    }
    if (isIncomplete && ! state.isLocal)
        requestOpen (state.requested);
}

void SubPortStep::close (uint8_t reason)
{
    const bool wasWanted = state.requested != 0;
    state.requested = 0;
    if (state.open != 0 || state.phase == SubPortState::connecting || wasWanted)
        sendClose (reason);
    state.open = 0;
    setPhase (SubPortState::disconnected, reason, wasWanted);
}

void SubPortStep::sendClose (uint8_t reason)
{
    packets.push_back ({ QTMNP_MT_SubPortClose,
                         SubPortClose{ state.type, state.localIndex, state.peerIndex, reason }.write() });
}

// Sends no message, because the peer knows already.
void SubPortStep::closeHere (uint8_t reason)
{
    state.open = 0;
    setPhase (SubPortState::disconnected, reason, false);
}

bool SubPortStep::handle (const SubPortOpen& message)
{
    state.peerIndex = message.requesterIndex;
    state.requested = message.directions;
    if (state.phase == SubPortState::connected && state.requested != 0 && state.requested == state.open)
    {
        grant (state.open, QTMNP_SubPort_AlreadyOpen);
        return false;
    }
    setPhase (SubPortState::connecting, 0, false);
    return true;
}

void SubPortStep::handle (const SubPortOpenReply& message)
{
    state.peerIndex = message.providerIndex;
    takeReply (message.portKind, message.offered, message.open, message.reason);
}

void SubPortStep::takeReply (uint8_t portKind, uint16_t offered, uint16_t open, uint8_t reason)
{
    if (directionsOf (open) == 0 || (reason != QTMNP_SubPort_Success && reason != QTMNP_SubPort_AlreadyOpen))
    {
        setOffered (offered, true, reason);
        closeHere (reason);
        if (reason == QTMNP_SubPort_ClosedByUser)
            state.requested = 0;
        return;
    }
    if (directionsOf (state.requested) == 0)
    {
        // The port was closed before the provider had answered. Only now is its index known, which the
        // message needs.
        sendClose (QTMNP_SubPort_ClosedByUser);
        return;
    }

    state.portKind = portKind;
    const bool isNew = open != state.open;
    state.open = open;
    setOffered (offered | open, true, QTMNP_SubPort_PortVanished);
    setPhase (SubPortState::connected, reason, isNew);
}

void SubPortStep::handle (const SubPortClose& message)
{
    state.peerIndex = message.senderIndex;
    if (state.isLocal || message.reason == QTMNP_SubPort_ClosedByUser)
        state.requested = 0;
    closeHere (message.reason);
}

void SubPortStep::handle (const SubPortFlags& message)
{
    state.peerIndex = message.senderIndex;
    if (message.offered == state.offered)
        return;
    state.offered = message.offered;
    if (directionsOf (state.open & ~message.offered) != 0)
        takeReply (state.portKind, message.offered, message.offered & state.open, QTMNP_SubPort_Success);
    if (directionsOf (message.offered & state.requested & ~state.open) != 0)
        requestOpen (state.requested);
}

} // namespace qtmnp
