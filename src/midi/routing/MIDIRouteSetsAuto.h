#pragma once

#include "foundation/BString.h"

#include <memory>

namespace Tr
{

// Keeps the routes in the settings, in two sets: one for the open project, and one for the time without a
// project. The present routes are saved in the set that is in force. Each set is restored when it comes into
// force: at the start, and when a project opens or closes. Nothing is saved while a project loads.
class MIDIRouteSetsAuto
{
public:
    explicit MIDIRouteSetsAuto (const Tarv::BString& settingsSection);
    ~MIDIRouteSetsAuto();

    MIDIRouteSetsAuto (const MIDIRouteSetsAuto&) = delete;
    MIDIRouteSetsAuto& operator= (const MIDIRouteSetsAuto&) = delete;

    // Begins to save and restore routes. Further calls do nothing.
    void start();

    // Returns the name of the set for the present state: "CurrentInProject" or "CurrentOutsideProject".
    static Tarv::BString currentSetName();

    // Replaces the router's routes by a set. A set that was never saved counts as empty. Returns false if
    // `setName` is empty or the set is damaged. If it is damaged, the router is empty afterwards.
    static bool restoreRouteSet (const Tarv::BString& section, const Tarv::BString& setName);

private:
    class MasterListener;

    const Tarv::BString section;
    std::unique_ptr<MasterListener> listener;
};

} // namespace Tr
