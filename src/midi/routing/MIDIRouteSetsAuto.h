#pragma once

#include "foundation/BString.h"

#include <memory>

namespace Tr
{

// Keeps the routes in the settings, in two sets: one for the open project and one for the time without.
// The present routes go to the set that is in force, and each set comes back at its time: at start, and when
// a project opens or closes. What a project itself brings while it loads is not saved.
class MIDIRouteSetsAuto
{
public:
    explicit MIDIRouteSetsAuto (const Tarv::BString& settingsSection);
    ~MIDIRouteSetsAuto();

    MIDIRouteSetsAuto (const MIDIRouteSetsAuto&) = delete;
    MIDIRouteSetsAuto& operator= (const MIDIRouteSetsAuto&) = delete;

    // From now on. Further calls do nothing.
    void start();

    // The set that belongs to what the master does now: "CurrentInProject" or "CurrentOutsideProject".
    static Tarv::BString currentSetName();

    // Replaces the router's routes by a set; one that was never saved has none. False without a name and
    // for a damaged set, which leaves the router empty.
    static bool restoreRouteSet (const Tarv::BString& section, const Tarv::BString& setName);

private:
    class MasterListener;

    const Tarv::BString section;
    std::unique_ptr<MasterListener> listener;
};

} // namespace Tr
