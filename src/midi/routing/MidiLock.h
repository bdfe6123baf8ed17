#pragma once

#include "platform/lock.h"

#include <functional>

namespace Tr
{

// The one lock of the port tables, the aliases and the routes, which call each other in all directions.
// A scope holds it; scopes may stand inside each other, and the outermost one gives it back.
//
// Nothing outside is called under this lock: no listener, no opening or closing of a port, no removal
// from a ListenerList. What comes up inside is handed to `afterwards`.
//
//     const MidiLock hold;
//     aliases.push_back (...);
//     MidiLock::afterwards ([alias] { tellListeners (alias); });
//
// A lock of an alias, a port or a port family may be taken inside this one, never the other way round.
class CHECKED_BY_CLANG (scoped_lockable) MidiLock
{
public:
    static Mutex shared; // for GUARDED_BY and REQUIRES; only scopes take it

    MidiLock() ACQUIRES (shared);
    ~MidiLock() RELEASES();

    MidiLock (const MidiLock&) = delete;
    MidiLock& operator= (const MidiLock&) = delete;

    static bool isHeldByThisThread();

    // Does the work on this thread when it no longer holds the lock: at once if it doesn't now, else at
    // the end of the outermost scope, in the order of the calls.
    static void afterwards (std::function<void()> work);
};

} // namespace Tr
