#pragma once

#include "engine/KsProject.h"
#include "midi/master/KsMasterListener.h"

#include <atomic>
#include <juce_events/juce_events.h>

// Remembers for each project which presets the user has switched, and switches them the same way when the
// project opens again. Lives on the message thread; presets may be switched by any.
//
// There are none without `KsProject::addPreset`. Nothing calls this yet.
class ActivePresetsPersistence : private Tr::KsMasterListener,
                                 private Tr::KsProject::Listener,
                                 private juce::Timer
{
public:
    ActivePresetsPersistence();
    ~ActivePresetsPersistence() override;

    // Where the states of a project's presets are kept, by their names. Whoever switches one for the user
    // makes the key; what has none is not remembered.
    static Tarv::BString sectionOf (const Tarv::BString& projectFile);

private:
    void projectLoaded (const Tarv::BString& fileName) override;
    void projectClosing() override;
    void masterShutdown() override;
    void timerCallback() override;
    void presetSwitched (Tr::KsProject& project, Tr::KsPreset& preset) override;

    static void restore();
    void pause();

    // The project's own start and end switch presets too.
    std::atomic<bool> savingSuspended{ true };
};
