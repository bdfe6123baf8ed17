#pragma once

#include "app/StatusLines.h"

#include <cstddef>
#include <cstdint>
#include <map>
#include <set>

// The managers know how a peer stands now. What the terminal says of it also depends on what came before and
// is over, and on how long a state lasts: only that is known here. Plain code; times are in milliseconds.
//
// Of those who are not listed any more only the last 200 are known: strangers have ever new names.
class PeerHistory
{
public:
    static constexpr size_t mostAbsent = 200;

    // --- What peers of the own protocol do

    void connectionClosed (const Tarv::BString& name, bool hasRefusedUs);
    void passwordRequested (const Tarv::BString& name, bool previousWasWrong);

    // --- How they stand at one look

    // The ids of those who are here by the own protocol, by their names, and which of them can prove who they
    // are: anybody can say their ids, and they keep their names here.
    void beginLook (int64_t now, const std::map<Tarv::BString, Tarv::BString>& present,
                    const std::set<Tarv::BString>& provable = {});

    // Whether the computer with this id had this name before, and has told its new one.
    bool isFormerName (const Tarv::BString& id, const Tarv::BString& name) const;

    // Whether it left a moment ago. What it offers over other protocols goes a little later.
    bool hasJustLeft (const Tarv::BString& id) const;

    // Its state as it is to be told.
    struct Waiting
    {
        bool forPort = true;       // A connection gets one soon.
        bool forJudgement = false; // The peer looks at our password.
    };

    void refine (HubFacts::Connection& peer, const Waiting&);

private:
    struct Memory
    {
        int64_t lastLook = 0; // at which it was listed
        HubFacts::Peer state = HubFacts::Peer::isThere;
        int64_t since = 0;
        int64_t lastConnection = 0; // the last look that saw one, over any protocol
        bool wasConnected = false;
        bool refusedUs = false;
        bool refusedPassword = false;
        int64_t failures = 0; // refusals of both kinds
        Tarv::BString oldName;
        bool isProvable = false;
    };

    struct Name
    {
        int64_t lastLook = 0;
        Tarv::BString text; // as it was last seen
    };

    Memory& recall (const Tarv::BString& key);

    int64_t look = 0;                        // when it began
    std::map<Tarv::BString, Memory> peers;   // by name, with the protocol before it where it is another one
    std::map<Tarv::BString, Name> computers; // by id
};
