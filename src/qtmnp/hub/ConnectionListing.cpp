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

const NetMidiIdentity* findName (const std::vector<NetMidiIdentity>& peers, const BString& name)
{
    const auto found = std::find_if (peers.begin(), peers.end(),
                                     [&] (const NetMidiIdentity& peer) { return peer.name == name; });
    return found == peers.end() ? nullptr : &*found;
}

Rows::iterator findRow (Rows& rows, const BString& name)
{
    return std::find_if (rows.begin(), rows.end(),
                         [&] (const Row& row) { return row.identity.name == name; });
}

bool mayBeEqual (const BString& a, const BString& b)
{
    return a.isEmpty() || b.isEmpty() || a == b;
}

// `None`: not listed.
Row::State stateOf (const ConnectionFacts::Client& client, bool isDiscovered)
{
    if (client.targetName.isEmpty())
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
    Listing (const ConnectionFacts& source, bool separate, const NetMidiIdentity* wanted) :
        facts (source),
        filter (wanted),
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
            const auto state = stateOf (client, findName (facts.discovered, client.target.name) != nullptr);
            if (state == Row::None
                || (filter != nullptr
                    && ! (client.target.name == filter->name && mayBeEqual (client.target.id, filter->id)
                          && mayBeEqual (client.target.host, filter->host))))
                continue;
            outgoing.push_back ({ ConnectionKind::outgoing, state, client.target,
                                  state == Row::Connected && client.withPassword });
            strikeManualHost (client.target.address);
        }
    }

    void addSessions()
    {
        for (const auto& session : facts.sessions)
        {
            const auto& name = session.identity.name;
            const auto* known = findName (facts.discovered, name);
            const Row row{ ConnectionKind::incoming, stateOf (session, known != nullptr),
                           known == nullptr ? session.identity : *known, session.withPassword };
            if (name.isEmpty() || ! isWantedPeer (row.identity))
                continue;

            const auto older = findRow (incoming, name);
            const bool isIdle = row.state == Row::Available;
            if (isIdle && (known != nullptr || older != incoming.end()))
                continue;
            if (older != incoming.end() && older->state == Row::Available)
                incoming.erase (older);
            incoming.push_back (row);
        }
    }

    void addRememberedClients()
    {
        for (const auto& name : facts.rememberedClients)
        {
            if (! isWantedName (name) || findRow (incoming, name) != incoming.end())
                continue;
            Row row{ ConnectionKind::incoming, Row::Offline, {}, false };
            row.identity.name = name;
            if (const auto* known = findName (facts.discovered, name))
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
            if (isWantedPeer (peer) && findRow (outgoing, peer.name) == outgoing.end())
            {
                outgoing.push_back ({ ConnectionKind::outgoing, Row::Available, peer, false });
                strikeManualHost (peer.address);
            }
    }

    void addManualHosts()
    {
        for (const auto& address : manualHosts)
        {
            Row row{ ConnectionKind::outgoing, Row::Offline, {}, false };
            row.identity.name = directIpName (address, facts.directoryPort);
            row.identity.device = "Direct IP";
            row.identity.address = address;
            if (isWantedName (row.identity.name))
                outgoing.push_back (row);
        }
    }

    bool isWantedPeer (const NetMidiIdentity& peer) const
    {
        return filter == nullptr
               || (peer.name.compareNatural (filter->name, true) == 0
                   && peer.host.compareNatural (filter->host, true) == 0);
    }

    bool isWantedName (const BString& name) const { return filter == nullptr || name == filter->name; }

    // A peer that is listed stands for one manual host, not for all at his address.
    void strikeManualHost (const BNetAddress& address)
    {
        const auto found = std::find_if (manualHosts.begin(), manualHosts.end(),
                                         [&] (const BNetAddress& host) { return host.sameHost (address); });
        if (found != manualHosts.end())
            manualHosts.erase (found);
    }

    const ConnectionFacts& facts;
    const NetMidiIdentity* const filter;
    Rows outgoing, ownIncoming;
    Rows& incoming; // the same as `outgoing`, unless the two are listed apart
    std::vector<BNetAddress> manualHosts;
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
                                                       const NetMidiIdentity* filter)
{
    return Listing (facts, separate, filter).make();
}

BString directIpName (const BNetAddress& address, int directoryPort)
{
    const auto host = address.name.isEmpty() ? address.toNumericString() : address.name;
    return (address.port() == directoryPort ? host : address.toDisplayString (0)) + " (Direct IP)";
}

} // namespace Tr
