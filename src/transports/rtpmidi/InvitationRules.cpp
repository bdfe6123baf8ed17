#include "transports/rtpmidi/InvitationRules.h"

namespace Tr
{

const char* rtpMidiStateName (RtpMidiState state)
{
    using enum RtpMidiState;
    switch (state)
    {
        case Idle:
            return "Idle";
        case InvitationSent:
            return "InvitationSent";
        case DataInvitationSent:
            return "DataInvitationSent";
        case InvitationReceivedVerifying:
            return "InvitationReceivedVerifying";
        case InvitationReceived:
            return "InvitationReceived";
        case WaitingForDataInvitation:
            return "WaitingForDataInvitation";
        case SessionEstablished:
            return "SessionEstablished";
        case InvitationRejectedSent:
            return "InvitationRejectedSent";
        case ByeSent:
            return "ByeSent";
    }
    return "Unknown";
}

RtpMidiRule<ReplyAction> judgeAcceptance (const RtpMidiStanding& own, const RtpMidiSessionCommand& reply,
                                          bool onDataPort)
{
    using enum RtpMidiState;
    using enum ReplyAction;
    if (! onDataPort && own.state > InvitationSent)
        return { ignore, "already accepted on control socket, ignore." };
    if (onDataPort && own.state > DataInvitationSent)
        return { ignore, "already accepted on data socket, ignore." };
    if (own.state == Idle)
        return { ignore, "not waiting for acceptance --> ignore." };
    if (reply.token != own.token)
        return { ignore, "invitation reply with wrong token --> ignore." };
    if (reply.ssrc == 0)
        return { ignore, "received invitation accepted with SSRC=0 --> ignore." };
    if (onDataPort && reply.ssrc != own.remoteSsrc)
        return { ignore, "invitation accepted with different SSRC --> ignore." };
    return { onDataPort ? establish : inviteData };
}

RtpMidiRule<ReplyAction> judgeRejection (const RtpMidiStanding& own, const RtpMidiSessionCommand& reply,
                                         bool onDataPort)
{
    using enum RtpMidiState;
    using enum ReplyAction;
    constexpr int fewInvitations = 6;

    if (reply.token != own.token)
        return { ignore, "invitation rejection with wrong token --> ignore." };
    if (! onDataPort)
        return own.state == InvitationSent || own.state == DataInvitationSent
                   ? RtpMidiRule{ end, "invitation rejected by remote (control port)." }
                   : RtpMidiRule{ ignore, "not waiting for acceptance --> ignore \"NO\"." };
    if (own.state != DataInvitationSent && own.attempts < fewInvitations)
        return { ignore, "not waiting for data port acceptance --> ignore \"NO\"." };

    // Some devices send this rejection and play anyway.
    if (own.state == DataInvitationSent && own.remoteSsrc != 0 && reply.ssrc == 0)
        return own.attempts > 1
                   ? RtpMidiRule{ establish, "treat NO on data port as OK if SSRC is 0." }
                   : RtpMidiRule{ ignore, "waiting for data port acceptance --> ignore initial \"NO\"." };
    return { end, "invitation rejected by remote (data port)." };
}

// On the data port, the invitation may have another token, because some peers use one for each port.
RtpMidiRule<InvitationAction> judgeInvitation (const RtpMidiStanding& own,
                                               const RtpMidiSessionCommand& invitation, bool onDataPort,
                                               bool isPeer)
{
    using enum RtpMidiState;
    using enum InvitationAction;
    const bool isSameToken = invitation.token == own.token;
    const bool isAccepted = own.state == WaitingForDataInvitation || own.state == SessionEstablished;

    if (own.state == InvitationRejectedSent && (isSameToken || ! onDataPort))
        return { repeatRejected, "invitation while rejecting session --> repeat invitation rejected." };
    if (own.state == ByeSent && isSameToken)
        return { repeatBye, "invitation while closing down session --> repeat BYE." };
    if (onDataPort)
    {
        if (! isAccepted)
            return { refuse, "data port invitation before control port session --> reject." };
        // A peer that has sent its invitation over several network paths continues on the one that answered
        // first.
        const bool isOtherWay = own.state == WaitingForDataInvitation && isSameToken;
        if (invitation.ssrc != own.remoteSsrc || ! (isPeer || isOtherWay))
            return { refuse, "data port invitation with wrong SSRC --> reject." };
        return { establish };
    }
    if (own.state == ByeSent)
        return { ignore };
    const bool isProved = isAccepted && invitation.ssrc == own.remoteSsrc; // only the peer knows its SSRC
    if (isProved && isSameToken)
        return { accept };
    if (invitation.name.isEmpty())
        return { refuse, "invitation without remote name --> reject." };
    if (invitation.name != own.peerName && ! isProved)
        return { beginAnother, "invitation by another name --> treat as new device." };
    return { isAccepted ? acceptAnew : decide };
}

ByeAction judgeBye (const RtpMidiStanding& own, const RtpMidiSessionCommand& bye)
{
    using enum RtpMidiState;
    if (own.state == Idle)
        return ByeAction::ignore;
    if (own.token != 0 && bye.token != 0 && bye.token != own.token)
        return ByeAction::ignoreToken;
    if (own.state == InvitationSent && bye.token == 0)
        return ByeAction::ignoreToken; // this goodbye answers a clock question of the previous session
    return bye.ssrc != own.remoteSsrc ? ByeAction::ignoreSsrc : ByeAction::end;
}

SecondSessionAction judgeSecondSession (uint32_t initiatorSsrc, RtpMidiState second,
                                        uint32_t secondInitiatorSsrc)
{
    using enum RtpMidiState;
    using enum SecondSessionAction;
    if (second == WaitingForDataInvitation)
        // Only the peer knows whether it has got the acceptance. It continues or ends that session.
        return leave;
    const bool isOnItsWay = second == DataInvitationSent || second == SessionEstablished;
    return isOnItsWay && secondInitiatorSsrc > initiatorSsrc ? endThis : endSecond;
}

} // namespace Tr
