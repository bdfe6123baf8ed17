#pragma once

#include "foundation/BString.h"
#include "foundation/net/BNetAddress.h"
#include "qtmnp/hub/DisconnectReasons.h"
#include "qtmnp/wire/NetMidiIdentity.h"

#include <vector>

namespace Tr
{

// Where one peer stands, on one side.
enum class SessionState
{
    idle,
    connecting,
    authenticating,
    authenticated,
    pending // Wanted, but not connected now.
};

const char* connectionStateName (SessionState);

// One row of the list of connections that the user sees.
struct NetMidiConnectionInfo
{
    enum State
    {
        None,
        Available,
        Offline,
        Returning, // A client that was connected before, and is in the network now.
        Connecting,
        Connected,
        AwaitingAcceptance,
        AwaitingPassword
    };

    // Whether the row offers "Connect". Asks the manager.
    bool canConnect() const;

    ConnectionKind direction = ConnectionKind::outgoing;
    State state = None;
    NetMidiIdentity identity;
    bool withPassword = false;   // The connection was let in with a password.
    bool hasOurPassword = false; // The server has got one, and may still judge it.
    bool isSomebodyElse = false; // Offline, since another computer answers in its place.
    bool lacksBond = false;      // It waits for the user, and may be another computer.
};

// All that the list is made of.
struct ConnectionFacts
{
    struct Client
    {
        NetMidiIdentity target; // Without a peer the client is free.
        bool connecting = false;
        bool connected = false;
        bool established = false;
        bool pending = false;
        bool passwordRequested = false;
        bool withPassword = false;
        bool metSomebodyElse = false;
    };

    struct Session
    {
        NetMidiIdentity identity;
        SessionState state = SessionState::idle;
        bool awaitingPassword = false;
        bool requestReported = false;
        bool withPassword = false;
        bool lacksBond = false;
    };

    std::vector<Client> clients;
    std::vector<Session> sessions;
    std::vector<PeerKey> rememberedClients;
    std::vector<NetMidiIdentity> discovered;
    std::vector<Tarv::BNetAddress> manualHosts;
    int directoryPort = 0;
};

// Each peer once, or only one. With `separate` the two directions are listed apart, so one that has both
// shows twice. A host of which nothing else is known has no peer.
std::vector<NetMidiConnectionInfo> makeConnectionRows (const ConnectionFacts&, bool separate,
                                                       const PeerKey& only = {});

// How a manual host is marked that nothing else is known of: in place of its device, and behind its name.
inline constexpr const char *directIpDevice = "Direct IP", *directIpMark = "(Direct IP)";
Tarv::BString directIpName (const Tarv::BNetAddress&, int directoryPort); // the whole name

} // namespace Tr
