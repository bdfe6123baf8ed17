#include "midi/routing/ReleaseRoute.h"

#include "midi/routing/MidiLock.h"

namespace Tr
{

ReleasedRoute releaseRoute (MIDIRoute& route, MIDIRoute::Blocker* blocker)
{
    const MidiLock hold;
    if (! route.removeBlocker (blocker) || route.countBlockers() > 0)
        return ReleasedRoute::untouched;

    if (route.hasFlag (MIDIRoute::disabled))
    {
        route.setFlag (MIDIRoute::nonPersistentUnlessDisabled, false);
        return ReleasedRoute::kept;
    }
    return route.remove() ? ReleasedRoute::removed : ReleasedRoute::untouched;
}

} // namespace Tr
