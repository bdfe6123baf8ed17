#pragma once

#include "foundation/BString.h"

#include <utility>
#include <vector>

// How the hub stands, and what its terminal says about it. Plain facts and plain code: HubStatus collects
// them.
struct HubFacts
{
    enum class Peer
    {
        isThere,
        isBeingAsked,  // The connection is on its way.
        mustLetUsIn,   // Its user has to decide.
        wantsToComeIn, // Our user has to decide.
        wantsPassword,
        refusedPassword,
        isAtPassword, // Its user has to give ours.
        isConnected,
        isGone, // It was connected before.
        neverCame,
        refusedUs,
        isSilent // It is there, but its server doesn't answer.
    };

    struct Connection
    {
        Tarv::BString name, address;
        Tarv::BString protocol; // as users know it
        Peer state = Peer::isThere;
        int tcpPort = 0;       // of its server
        Tarv::BString port;    // as other programs see its virtual port; empty: there is none
        Tarv::BString oldName; // It was there under this name until now.
        Tarv::BString newName; // It calls itself so now, but keeps its name and ports here.
        Tarv::BString connectWord = "netConnect", acceptWord = "netConnectOrAccept",
                      disconnectWord = "netDisconnect", passwordWords = "netSendPassword PASSWORD";
    };

    Tarv::BString program; // as people type it
    Tarv::BString ownName; // of this computer
    std::vector<Connection> connections;
    Tarv::BString midiTrouble; // why there is no MIDI; empty: it is there
    bool isAtJackServer = false;
    std::vector<Tarv::BString> unplugged;                        // names of ports that something waits for
    std::vector<std::pair<Tarv::BString, Tarv::BString>> alerts; // ids and texts of those that ask nothing
    std::vector<Tarv::BString> inputs, outputs;                  // names of the ports
    std::vector<std::pair<Tarv::BString, Tarv::BString>> routes; // from, to
};

// What is to be said about one subject now. A subject that says nothing new has no line.
struct StatusLine
{
    Tarv::BString subject, text;

    bool operator== (const StatusLine&) const = default;
};

using StatusLines = std::vector<StatusLine>;

StatusLines makeStatusLines (const HubFacts&);

// The same, and all ports and routes.
StatusLines makeFullList (const HubFacts&);

// Whether a line will soon be another one.
bool isAnythingOnItsWay (const HubFacts&);

// One word for a shell, whatever the peer that chose it had in mind.
Tarv::BString quoteForShell (const Tarv::BString& text);
