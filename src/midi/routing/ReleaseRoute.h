#pragma once

#include "midi/routing/MIDIRoute.h"

namespace Tr
{

// What became of a route that was released.
enum class ReleasedRoute
{
    untouched, // It has other blockers, or never had this one.
    kept,      // The user had disabled it. It is stored from now on, like any other route.
    removed
};

// Ends what a blocker did with MIDIRoute::addBlocker: a route goes with its last blocker, unless the user
// has disabled it. Then it stays, so that it is still disabled when its owner comes back.
ReleasedRoute releaseRoute (MIDIRoute& route, MIDIRoute::Blocker* blocker);

} // namespace Tr
