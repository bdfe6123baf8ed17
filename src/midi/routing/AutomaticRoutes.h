#pragma once

#include "midi/routing/MIDIRoute.h"

// Routes that the program makes for somebody, such as a network device, and takes away with him.
namespace Tr
{

// Makes the route, or takes the one that is there, and keeps it until the blocker releases it. Null when
// there can be none. `isNew` tells whether the blocker did not hold it before.
MIDIRoute* holdRoute (MIDIAlias* from, MIDIAlias* to, MIDIRoute::Blocker* blocker, bool* isNew = nullptr);

// What became of a route that was released.
enum class ReleasedRoute
{
    untouched, // It has other blockers, or never had this one.
    kept,      // The user had disabled it. It is stored from now on, like any other route.
    removed
};

// Ends what holdRoute began: a route goes with its last blocker, unless the user has disabled it. Then it
// stays, so that it is still disabled when its owner comes back.
ReleasedRoute releaseRoute (MIDIRoute& route, MIDIRoute::Blocker* blocker);

} // namespace Tr
