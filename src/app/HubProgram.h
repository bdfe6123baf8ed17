#pragma once

#include "app/MissingFriends.h"
#include "app/SecondStarts.h"
#include "app/StandstillWatch.h"
#include "midi/routing/MIDIRouteSetsAuto.h"

#include <functional>
#include <optional>

// The hub behind a window or a terminal. Use it on the main thread only.
class HubProgram
{
public:
    // Reads the settings and executes the commands in `words`, except those that need ports. For the other
    // parameters see SecondStarts.
    HubProgram (const Tarv::BStringList& words, const Tarv::BString& program, StartAnswers::Show show = {},
                std::function<void()> showWindow = {});

    // Saves the settings, then ends the hub.
    ~HubProgram();

    HubProgram (const HubProgram&) = delete;
    HubProgram& operator= (const HubProgram&) = delete;

    // Opens the ports, the network and the last project.
    void start();

    // Call this first when the program ends, before a window closes. Later starts then wait until this
    // process has ended. If the end takes longer than 10 seconds, the process is ended.
    static void beginEnd();

private:
    std::optional<SecondStarts> secondStarts;
    std::optional<MissingFriends> missingFriends;
    std::optional<StandstillWatch> standstills;
    Tr::MIDIRouteSetsAuto routeSets{ "MIDI.routesets" };
};
