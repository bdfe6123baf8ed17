#pragma once

#include "foundation/BString.h"

#include <cstdint>
#include <utility>
#include <vector>

// How the hub stands, and what its terminal says about it. Plain facts and plain code: HubStatus collects
// them.
struct HubFacts
{
    enum class Peer
    {
        isThere,
        wasAdded,      // by its address, and not heard of since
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
        isSilent,         // It is there, but its server doesn't answer.
        isUnanswered,     // Nobody says that it is there.
        maybeAsksItsUser, // The same, and its protocol has no word for a question.
        didNotAnswer,
        isSomebodyElse // that answers in its place
    };

    struct Connection
    {
        Tarv::BString name, address;
        Tarv::BString protocol; // as users know it
        Peer state = Peer::isThere;
        Peer stateWhenSilent = Peer::isSilent; // what it means when it is being asked for long
        int64_t event = 0;     // the end or wrong password that the state tells of: its time or number
        int tcpPort = 0;       // of its server
        bool mayBeAnother =
            false;             // It wants to come in under a known name, and can't show that it is this one.
        Tarv::BString port;    // as other programs see its virtual port; empty: there is none
        Tarv::BString oldName; // It was there under this name until now.
        Tarv::BString newName; // It calls itself so now, but keeps its name and ports here.
        Tarv::BString connectWord = "netConnect", acceptWord = "netConnectOrAccept",
                      disconnectWord = "netDisconnect", passwordWords = "netSendPassword PASSWORD";
        Tarv::BString passwordsBefore; // Who gets the next password that is typed; empty: this one.
    };

    Tarv::BString program; // as people type it
    Tarv::BString ownName; // of this computer
    std::vector<Connection> connections;
    Tarv::BString midiTrouble; // why there is no MIDI; empty: it is there
    bool isAtJackServer = false;
    std::vector<Tarv::BString> unplugged;                        // names of ports that something waits for
    std::vector<std::pair<Tarv::BString, Tarv::BString>> alerts; // ids and texts of those that ask nothing
    std::vector<Tarv::BString> inputs, outputs;                  // names of the ports

    struct Route
    {
        Tarv::BString from, to;
        bool isOn = true; // It carries what is played.
    };

    std::vector<Route> routes;
};

// What is to be said about one subject now. A subject that says nothing new has no line.
struct StatusLine
{
    Tarv::BString subject, text;
    int64_t event = 0; // What happened again is news again, in the same words.
    bool isAside = false; // For who asks: the peer is away, or there by another protocol, which has a line.

    bool operator== (const StatusLine& other) const
    {
        return subject == other.subject && text == other.text && event == other.event;
    }
};

using StatusLines = std::vector<StatusLine>;

StatusLines makeStatusLines (const HubFacts&);

// The same, and all ports and routes.
StatusLines makeFullList (const HubFacts&);

// Whether a line will soon be another one.
bool isAnythingOnItsWay (const HubFacts&);

// One word for a shell, whatever the peer that chose it had in mind.
Tarv::BString quoteForShell (const Tarv::BString& text);
