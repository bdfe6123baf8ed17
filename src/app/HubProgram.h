#pragma once

#include "app/SecondStarts.h"
#include "midi/routing/MIDIRouteSetsAuto.h"

#include <functional>
#include <optional>

// The hub behind a window or a terminal, from its settings to the last time that they are saved. Main thread
// only.
class HubProgram
{
public:
    // Reads the settings and carries out the words, but for those that need ports. For the rest see
    // SecondStarts.
    HubProgram (const Tarv::BStringList& words, const Tarv::BString& program, StartAnswers::Show show = {},
                std::function<void()> showWindow = {});

    // Saves all while it still stands, then ends it.
    ~HubProgram();

    HubProgram (const HubProgram&) = delete;
    HubProgram& operator= (const HubProgram&) = delete;

    // Opens ports and network, and the project that was open.
    void start();

    // The first step of the end, before a window goes: later starts find no hub any more, and what hangs is
    // given up after 10 seconds.
    static void beginEnd();

private:
    std::optional<SecondStarts> secondStarts;
    Tr::MIDIRouteSetsAuto routeSets{ "MIDI.routesets" };
};
