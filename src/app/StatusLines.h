#pragma once

#include "foundation/BString.h"

#include <cstdint>
#include <utility>
#include <vector>

// The state of the hub, for the lines that its terminal shows. HubStatus collects these facts, and the
// functions below turn them into text.
struct HubFacts
{
    enum class Peer
    {
        isThere,
        wasAdded,      // the user has added its address, but it isn't present
        isBeingAsked,  // the connection is being established
        mustLetUsIn,   // its user has to accept this computer
        wantsToComeIn, // the user of this computer has to accept the peer
        wantsPassword,
        refusedPassword,
        mustGiveOurPassword, // its user has to type this computer's password
        isConnected,
        isGone, // it was connected before, and is absent
        neverCame,
        refusedUs,
        isSilent,         // it is present, but its server doesn't answer
        isUnanswered,     // it doesn't answer, and its protocol would say so if it were asking its user
        maybeAsksItsUser, // it doesn't answer, and its protocol can't say whether it is asking its user
        didNotAnswer,
        isAddressTaken // another device answers in its place
    };

    struct Connection
    {
        Tarv::BString name, address;
        Tarv::BString protocol; // its display name
        Peer state = Peer::isThere;
        Peer stateWhenSilent = Peer::isSilent; // replaces isBeingAsked if that lasts long
        int64_t event = 0; // time or number of the end or wrong password that the state reports
        int tcpPort = 0;   // of its server
        // It wants to connect under a known name, but hasn't proved that it is that peer.
        bool mayBeAnother = false;
        Tarv::BString port;    // the virtual port, as other programs see it; empty: there is none
        Tarv::BString oldName; // it had this name until now
        Tarv::BString newName; // it uses this name now, but keeps its old name and ports here
        Tarv::BString connectCommand = "netConnect", acceptingCommand = "netConnectOrAccept",
                      disconnectCommand = "netDisconnect", passwordCommand = "netSendPassword PASSWORD";
        Tarv::BString passwordsBefore; // the peer that gets the next password; empty: this one
    };

    Tarv::BString program; // its name as people type it
    Tarv::BString ownName; // of this computer
    std::vector<Connection> connections;
    Tarv::BString midiTrouble; // why there is no MIDI; empty: there is MIDI
    bool isAtJackServer = false;
    std::vector<Tarv::BString> unplugged; // names of absent ports that are in use
    // Ids and texts of alerts that ask no question.
    std::vector<std::pair<Tarv::BString, Tarv::BString>> alerts;
    std::vector<Tarv::BString> inputs, outputs; // names of the ports

    struct Route
    {
        Tarv::BString from, to;
        bool isOn = true; // it carries MIDI
    };

    std::vector<Route> routes;
};

// What there is to say about one subject now. An empty text says nothing new: what was said before still
// holds.
struct StatusLine
{
    Tarv::BString subject, text;
    int64_t event = 0; // if this number changes, the same text is shown again
    // For answers only: another line says how the peer is connected, or that it is absent.
    bool isForAnswersOnly = false;

    bool operator== (const StatusLine& other) const
    {
        return subject == other.subject && text == other.text && event == other.event;
    }
};

using StatusLines = std::vector<StatusLine>;

StatusLines makeStatusLines (const HubFacts&);

// Returns these lines without repetitions, and all ports and routes.
StatusLines makeFullList (const HubFacts&);

// Whether a connection is being established, so that a line will change soon.
bool isAnythingOnItsWay (const HubFacts&);

// Returns the text as a single word for a shell. Safe for texts that a peer has chosen.
Tarv::BString quoteForShell (const Tarv::BString& text);
