#include "gui/network/list/PeerRowState.h"

#include "netmidi/peers/Peers.h"
#include "netmidi/settings/LegacyNetSuffix.h"
#include "qtmnp/session/TCP_MIDI_Client.h"

#include <algorithm>

using Tarv::BString;
using Info = Tr::NetMidiConnectionInfo;
using Blink = ConnectionLook::Blink;
using Light = ConnectionLook::Light;

static void setTexts (ConnectionLook& look, const PeerFacts& peer, bool isIncoming)
{
    switch (peer.info.state)
    {
        case Info::None:
            look.status = "Unavailable";
            return;
        case Info::Available:
            look.status = peer.lastEnd.isEmpty() ? "Available" : "Disconnected";
            look.detail = peer.lastEnd;
            return;
        case Info::Offline:
            look.status = "Pending";
            look.detail =
                peer.info.isAddressTaken ? TCP_MIDI_Client::notTheSameComputer : "off or not reachable";
            return;
        case Info::Returning:
            look.status = isIncoming ? "Expected to connect again" : "Pending";
            look.detail = isIncoming ? "" : "connecting...";
            return;
        case Info::Connecting:
            look.status = "Connecting...";
            return;
        case Info::Connected:
            look.status = "Connected";
            return;
        case Info::AwaitingAcceptance:
            look.status = isIncoming ? "Wants to connect" : "Must accept this computer";
            if (peer.info.lacksBond)
                look.detail = "may be another computer than before";
            return;
        case Info::AwaitingPassword:
            look.status = isIncoming ? "Is asked for the password" : "Wants its password";
            return;
    }
}

static void setLight (ConnectionLook& look, Info::State state, bool isIncoming)
{
    switch (state)
    {
        case Info::None:
            return;
        case Info::Available:
            look.light = Light::grey;
            return;
        case Info::Offline:
            look.light = Light::red;
            return;
        case Info::Returning:
            look.light = Light::yellow;
            return;
        case Info::Connecting:
            look.light = Light::yellow;
            look.lightBlink = Blink::slow;
            return;
        case Info::Connected:
            look.light = Light::green;
            return;
        case Info::AwaitingAcceptance:
            look.light = isIncoming ? Light::green : Light::yellow;
            look.lightBlink = isIncoming ? Blink::fast : Blink::slow;
            return;
        case Info::AwaitingPassword:
            look.light = Light::yellow;
            look.lightBlink = isIncoming ? Blink::slow : Blink::fast;
            return;
    }
}

static ConnectionLook::Button makeConnectButton (const PeerFacts& peer, bool isIncoming)
{
    const auto state = peer.info.state;
    if ((state == Info::Available || state == Info::Returning || peer.info.isAddressTaken) && peer.canConnect)
        return { "Connect" };
    if (state == Info::AwaitingAcceptance && isIncoming)
        return { "Confirm", ConnectionLook::green, Blink::fast };
    return {};
}

static ConnectionLook::Button makeDisconnectButton (const PeerFacts& peer, bool isIncoming)
{
    constexpr auto red = ConnectionLook::red, grey = ConnectionLook::grey;
    constexpr ConnectionLook::Button remove{ "Remove", grey, Blink::none, true };
    const bool isOnlyAddress = peer.info.identity.device == Tr::directIpDevice;
    switch (peer.info.state)
    {
        case Info::None:
            return {};
        case Info::Available:
            return isOnlyAddress || peer.isAddedByAddress ? remove : ConnectionLook::Button();
        case Info::Offline:
        case Info::Returning:
            return isOnlyAddress ? remove : ConnectionLook::Button{ "Forget", grey };
        case Info::Connecting:
            return { "Cancel", red, Blink::slow };
        case Info::Connected:
            return { "Disconnect", red };
        case Info::AwaitingAcceptance:
            return isIncoming ? ConnectionLook::Button{ "Reject", red }
                              : ConnectionLook::Button{ "Cancel", red, Blink::slow };
        case Info::AwaitingPassword:
            return { "Cancel", red, isIncoming ? Blink::slow : Blink::none };
    }
    return {};
}

ConnectionLook lookOf (const PeerFacts& peer)
{
    const bool isIncoming = peer.info.direction == Tr::ConnectionKind::incoming;
    ConnectionLook look;
    setTexts (look, peer, isIncoming);
    setLight (look, peer.info.state, isIncoming);
    look.connect = makeConnectButton (peer, isIncoming);
    look.disconnect = makeDisconnectButton (peer, isIncoming);
    look.isLocked = peer.info.withPassword;
    return look;
}

BString withNewName (const BString& knownName, const Tr::PeerKey& peer)
{
    const auto newName = Tr::Peers::instance()->getNewName (peer);
    return newName.isEmpty() ? knownName : knownName + " (" + newName + ")";
}

BString makePeerTitle (const Tr::NetMidiIdentity& identity, bool isAddedByAddress)
{
    auto title = identity.knownName();
    if (identity.isTarvBox())
        title = title.withoutSuffix (Tr::legacyNetSuffix);
    title = withNewName (title, identity.peer);
    return isAddedByAddress && ! title.endsWith (Tr::directIpMark) ? title + " " + Tr::directIpMark : title;
}

static bool isSamePeer (const Tr::NetMidiIdentity& a, const Tr::NetMidiIdentity& b)
{
    return a.peer || b.peer ? a.peer == b.peer : a.address == b.address;
}

std::vector<Info> onePerPeer (const std::vector<Info>& records)
{
    std::vector<Info> chosen;
    for (const auto& record : records)
    {
        const auto same =
            std::find_if (chosen.begin(), chosen.end(),
                          [&] (const Info& other) { return isSamePeer (other.identity, record.identity); });
        if (same == chosen.end())
            chosen.push_back (record);
        else if (record.state > same->state)
            *same = record;
    }
    return chosen;
}

BString describeEnd (Tr::DisconnectCode code, const BString& reason)
{
    using Code = Tr::DisconnectCode;
    switch (code)
    {
        case Code::rejected:
            return "auto-rejected";
        case Code::noPorts:
            return "its MIDI ports can't be opened";
        case Code::notStarted:
            return "the connection can't be started";
        case Code::wrongPacket:
            return "it sent a wrong answer";
        case Code::silent:
            return "it didn't answer";
        case Code::lost:
            return "the connection was lost";
        default:
            return Tr::withoutSides (reason);
    }
}

BString describeFailure (Tr::ConnectionKind kind, bool closedLocally, Tr::DisconnectCode code,
                         const BString& reason)
{
    using Code = Tr::DisconnectCode;
    if (closedLocally)
        return {};
    const bool isRefusal =
        kind == Tr::ConnectionKind::outgoing && (code == Code::userDisconnected || code == Code::notAllowed);
    return isRefusal ? "not accepted" : describeEnd (code, reason);
}
