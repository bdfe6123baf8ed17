#include "transports/rtpmidi/RtpMidiStatusText.h"

#include "foundation/BVar.h"

#include <algorithm>

namespace Tr
{

using Tarv::BString;
using Tarv::BVar;

namespace
{

const char* stateWord (const RtpMidiStatus::Session& session)
{
    using enum RtpMidiState;
    switch (session.info.state)
    {
        case InvitationSent:
            return "waitRemote";
        case DataInvitationSent:
        case WaitingForDataInvitation:
            return "connecting";
        case InvitationReceivedVerifying:
        case InvitationReceived:
            return "waitLocal";
        case SessionEstablished:
            return "connected";
        case InvitationRejectedSent:
        case ByeSent:
            return "terminating";
        case Idle:
            break;
    }
    return session.isWanted ? "pending" : "idle";
}

// The members of an object, one in each line.
class Members
{
public:
    explicit Members (const char* lineStart) : indentation (lineStart) {}

    void add (const char* key, const BVar& value)
    {
        text += (text.isEmpty() ? BString() : BString (",\n")) + indentation + "\"" + key
                + "\":" + value.toJSON (7);
    }

    BString text;

private:
    const char* const indentation;
};

BString makeSessionText (const RtpMidiStatus::Session& session)
{
    using enum RtpMidiState;
    const auto& info = session.info;
    Members members ("   ");
    members.add ("Name", session.name);
    members.add ("Address", session.address);
    members.add ("State", stateWord (session));
    if ((info.state == Idle || info.state == ByeSent) && ! session.disconnectMessage.isEmpty())
        members.add ("DisconnectMessage", session.disconnectMessage);
    members.add ("Hostname", session.hostName);
    members.add ("DiscoveryName", session.discoveryName);
    members.add ("Type", session.type);
    if (info.state == SessionEstablished && info.averageLatency > 0)
        members.add ("Latency",
                     BString::format ("%d.%03dms", info.averageLatency / 1000, info.averageLatency % 1000));
    if (info.state == SessionEstablished)
        members.add ("RXLost", std::max (info.lostPackets - info.recoveredPackets, 0));
    return "  {\n" + members.text + "\n  }";
}

} // namespace

RtpMidiStatus::Session describeRtpMidiSession (const RtpMidiDevice& device)
{
    const auto remote = device.getRemote();
    RtpMidiStatus::Session session;
    session.name = device.getVisibleName();
    session.address = remote.addressesToString();
    session.disconnectMessage = device.getLastDisconnection().message;
    session.hostName = remote.hostName;
    session.discoveryName = remote.getPlainName();
    session.type = device.incoming ? "host" : device.manual ? "manual" : "client";
    session.isWanted = device.isWanted();
    session.info = device.getSessionInfo();
    return session;
}

BString makeRtpMidiStatusText (const RtpMidiStatus& status)
{
    Members members (" ");
    members.add ("TS", status.changeTime);
    members.add ("Enabled", status.isEnabled);
    members.add ("Discovering", status.isDiscovering);
    members.add ("Discoverable", status.isDiscoverable);
    BString sessions;
    for (const auto& session : status.sessions)
        sessions += (sessions.isEmpty() ? BString() : BString (",\n")) + makeSessionText (session);
    return "{\n" + members.text + ",\n \"Devices\":[\n" + sessions + "\n ]\n}\n";
}

} // namespace Tr
