#pragma once

#include "transports/rtpmidi/RtpMidiPacket.h"

#include <cstdint>

// What the commands that begin and end a session mean in each of its states. Who invites does so on the
// control port first and then on the data port.
namespace Tr
{

// In the order in which a session gets on.
enum class RtpMidiState
{
    Idle,
    InvitationSent,
    DataInvitationSent,
    InvitationReceivedVerifying,
    InvitationReceived,       // The user of this computer is asked.
    WaitingForDataInvitation, // accepted on the control port
    SessionEstablished,
    InvitationRejectedSent, // These two are said once more.
    ByeSent
};

const char* rtpMidiStateName (RtpMidiState);

// What a session knows when a command comes.
struct RtpMidiStanding
{
    RtpMidiState state = RtpMidiState::Idle;
    uint32_t token = 0;       // of the invitation
    uint32_t remoteSsrc = 0;  // 0 while it is unknown
    int attempts = 0;         // invitations without an answer
    Tarv::BString peerName{}; // by which he was judged
};

// The reason, for the log, where there is something to tell.
template <typename Action>
struct RtpMidiRule
{
    Action action;
    const char* reason = "";
};

// The answers to an invitation of this side.
enum class ReplyAction
{
    ignore,
    inviteData, // accepted on the control port
    establish,
    end // The peer doesn't want it.
};

RtpMidiRule<ReplyAction> judgeAcceptance (const RtpMidiStanding&, const RtpMidiSessionCommand&,
                                          bool onDataPort);
RtpMidiRule<ReplyAction> judgeRejection (const RtpMidiStanding&, const RtpMidiSessionCommand&,
                                         bool onDataPort);

// An invitation by a peer that has a session already, perhaps an idle one.
enum class InvitationAction
{
    ignore,         // He repeats it, and by then the old session has ended.
    refuse,         // on the port on which it came; nothing else changes
    repeatRejected, // on the control port
    repeatBye,
    accept,
    acceptAnew, // The peer has begun anew: his numbers start again.
    establish,
    decide,      // whether he gets in
    beginAnother // Somebody else calls from there: what was decided about the peer doesn't hold for him.
};

// `isPeer`: it comes from the address that the session runs with, and not from another one of the peer.
RtpMidiRule<InvitationAction> judgeInvitation (const RtpMidiStanding&, const RtpMidiSessionCommand&,
                                               bool onDataPort, bool isPeer);

enum class ByeAction
{
    ignore,
    ignoreToken,
    ignoreSsrc,
    end
};

ByeAction judgeBye (const RtpMidiStanding&, const RtpMidiSessionCommand&);

// Two hubs that call each other have two sessions. One is to stay, and both hubs have to choose the same.
enum class SecondSessionAction
{
    leave, // The peer decides.
    endSecond,
    endThis
};

// When this one is established. The numbers are those of the sides that have begun the sessions.
SecondSessionAction judgeSecondSession (uint32_t initiatorSsrc, RtpMidiState second,
                                        uint32_t secondInitiatorSsrc);

} // namespace Tr
