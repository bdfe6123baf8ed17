#include "qtmnp/hub/ConnectionListing.h"

#include <algorithm>

namespace Tr
{

using Tarv::BNetAddress;
using Tarv::BString;

namespace
{

using Row = NetMidiConnectionInfo;
using Rows = std::vector<Row>;

const NetMidiIdentity* findPeer (const std::vector<NetMidiIdentity>& peers, const PeerKey& wanted)
{
    const auto found = std::find_if (peers.begin(), peers.end(),
                                     [&] (const NetMidiIdentity& peer) { return peer.peer == wanted; });
    return found == peers.end() ? nullptr : &*found;
}

Rows::iterator findRow (Rows& rows, const PeerKey& wanted)
{
    return std::find_if (rows.begin(), rows.end(),
                         [&] (const Row& row) { return row.identity.peer == wanted; });
}

// `None`: not listed.
Row::State stateOf (const ConnectionFacts::Client& client, bool isDiscovered)
{
    if (! client.target.peer)
        return Row::None;
    if (client.connected)
        return client.established         ? Row::Connected
               : client.passwordRequested ? Row::AwaitingPassword
                                          : Row::AwaitingAcceptance;
    if (client.connecting)
        return ! isDiscovered             ? Row::Offline
               : client.passwordRequested ? Row::AwaitingPassword
                                          : Row::Connecting;
    if (client.pending)
        return Row::Offline;
    return isDiscovered ? Row::Available : Row::None;
}

Row::State stateOf (const ConnectionFacts::Session& session, bool isDiscovered)
{
    switch (session.state)
    {
        case SessionState::connecting:
        case SessionState::authenticating:
            return session.awaitingPassword  ? Row::AwaitingPassword
                   : session.requestReported ? Row::AwaitingAcceptance
                                             : Row::Connecting;
        case SessionState::authenticated:
            return Row::Connected;
        case SessionState::pending:
            return isDiscovered ? Row::Returning : Row::Offline;
        case SessionState::idle:
            break;
    }
    return Row::Available;
}

class Listing
{
public:
    Listing (const ConnectionFacts& source, bool separate, const PeerKey& wanted) :
        facts (source),
        only (wanted),
        incoming (separate ? ownIncoming : outgoing),
        manualHosts (source.manualHosts)
    {
    }

    Rows make()
    {
        addClients();
        addSessions();
        addRememberedClients();
        addDiscovered();
        addManualHosts();
        outgoing.insert (outgoing.end(), ownIncoming.begin(), ownIncoming.end());
        return std::move (outgoing);
    }

private:
    void addClients()
    {
        for (const auto& client : facts.clients)
        {
            const auto state = stateOf (client, findPeer (facts.discovered, client.target.peer) != nullptr);
            if (state == Row::None || ! isWanted (client.target.peer))
                continue;
            outgoing.push_back ({ ConnectionKind::outgoing, state, client.target,
                                  state == Row::Connected && client.withPassword });
            strikeManualHost (client.target);
        }
    }

    void addSessions()
    {
        for (const auto& session : facts.sessions)
        {
            const auto& peer = session.identity.peer;
            const auto* known = findPeer (facts.discovered, peer);
            const Row row{ ConnectionKind::incoming, stateOf (session, known != nullptr),
                           known == nullptr ? session.identity : *known, session.withPassword };
            if (! peer || ! isWanted (peer))
                continue;

            const auto older = findRow (incoming, peer);
            const bool isIdle = row.state == Row::Available;
            if (isIdle && (known != nullptr || older != incoming.end()))
                continue;
            if (older != incoming.end() && older->state == Row::Available)
                incoming.erase (older);
            incoming.push_back (row);
            strikeManualHost (row.identity);
        }
    }

    void addRememberedClients()
    {
        for (const auto& peer : facts.rememberedClients)
        {
            if (! isWanted (peer) || findRow (incoming, peer) != incoming.end())
                continue;
            Row row{ ConnectionKind::incoming, Row::Offline, {}, false };
            row.identity.name = peer.text();
            row.identity.peer = peer;
            if (const auto* known = findPeer (facts.discovered, peer))
            {
                row.state = Row::Returning;
                row.identity = *known;
            }
            incoming.push_back (row);
        }
    }

    void addDiscovered()
    {
        for (const auto& peer : facts.discovered)
            if (isWanted (peer.peer) && findRow (outgoing, peer.peer) == outgoing.end())
            {
                outgoing.push_back ({ ConnectionKind::outgoing, Row::Available, peer, false });
                strikeManualHost (peer);
            }
    }

    void addManualHosts()
    {
        for (const auto& address : manualHosts)
        {
            Row row{ ConnectionKind::outgoing, Row::Offline, {}, false };
            row.identity.name = directIpName (address, facts.directoryPort);
            row.identity.device = directIpDevice;
            row.identity.address = address;
            if (! only)
                outgoing.push_back (row);
        }
    }

    bool isWanted (const PeerKey& peer) const { return ! only || peer == only; }

    // A peer that is listed stands for one manual host, not for all at his address.
    void strikeManualHost (const NetMidiIdentity& peer)
    {
        if (! peer.address.hasAddress()
            || std::find (struck.begin(), struck.end(), peer.peer) != struck.end())
            return;
        struck.push_back (peer.peer);
        const auto found =
            std::find_if (manualHosts.begin(), manualHosts.end(),
                          [&] (const BNetAddress& host) { return host.sameHost (peer.address); });
        if (found != manualHosts.end())
            manualHosts.erase (found);
    }

    const ConnectionFacts& facts;
    const PeerKey only;
    Rows outgoing, ownIncoming;
    Rows& incoming; // the same as `outgoing`, unless the two are listed apart
    std::vector<BNetAddress> manualHosts;
    std::vector<PeerKey> struck; // Their hosts are gone from that list.
};

} // namespace

const char* connectionStateName (SessionState state)
{
    switch (state)
    {
        case SessionState::idle:
            return "idle";
        case SessionState::connecting:
            return "connecting";
        case SessionState::authenticating:
            return "authenticating";
        case SessionState::authenticated:
            return "authenticated";
        case SessionState::pending:
            return "pending";
    }
    return "";
}

std::vector<NetMidiConnectionInfo> makeConnectionRows (const ConnectionFacts& facts, bool separate,
                                                       const PeerKey& only)
{
    return Listing (facts, separate, only).make();
}

BString directIpName (const BNetAddress& address, int directoryPort)
{
    const auto host = address.name.isEmpty() ? address.toNumericString() : address.name;
    return (address.port() == directoryPort ? host : address.toDisplayString (0)) + " " + directIpMark;
}

} // namespace Tr
