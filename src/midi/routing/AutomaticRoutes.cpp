#include "midi/routing/AutomaticRoutes.h"

#include "midi/routing/MIDIRouter.h"
#include "midi/routing/MidiLock.h"

namespace Tr
{

MIDIRoute* holdRoute (MIDIAlias* from, MIDIAlias* to, MIDIRoute::Blocker* blocker, bool* isNew)
{
    const MidiLock hold;
    auto* router = MIDIRouter::instance();
    auto* route = router->getRoute (router->addRoute (from, to));
    const bool wasAdded = route != nullptr && route->addBlocker (blocker);
    if (wasAdded)
        route->setFlag (MIDIRoute::nonPersistentUnlessDisabled, true);
    if (isNew != nullptr)
        *isNew = wasAdded;
    return route;
}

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
