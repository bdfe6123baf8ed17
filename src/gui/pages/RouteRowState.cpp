/*
 * Derives the look of a route's row from its facts and decides whether the route is listed at all.
 */
#include "gui/pages/RouteRowState.h"

#include "midi/routing/MIDIRoute.h"

using Tr::MIDIRoute;

static RouteRowState::Side sideOf (const PortFacts& port, bool isEnabled)
{
    // A side is dimmed if the route is disabled or its own port isn't present.
    return { port.isValid() ? port.name : "(none)",
             ! port.isValid() ? ""
             : port.isInput() ? "IN:"
                              : "OUT:",
             ! isEnabled || ! port.isPresent };
}

// Members are initialised in the order of their declaration, so `from` and `to` can't use
// `isEnabled` yet, but `hasProblem` can use all four before it. A disabled route has dimmed sides
// but no problem.
RouteRowState::RouteRowState (const RouteFacts& facts) :
    from (sideOf (facts.from, ! facts.hasFlag (MIDIRoute::disabled))),
    to (sideOf (facts.to, ! facts.hasFlag (MIDIRoute::disabled))),
    isEnabled (! facts.hasFlag (MIDIRoute::disabled)),
    hasFeedback (facts.hasFlag (MIDIRoute::feedback | MIDIRoute::resting)),
    hasProblem (isEnabled && (from.isDimmed || to.isDimmed || hasFeedback)),
    arrowOpacity (hasFeedback ? 1.0f
                  : isEnabled ? 0.7f
                              : 0.3f)
{
}

bool RouteRowState::isListed (const RouteFacts& facts)
{
    return facts.from.alias != nullptr && facts.to.alias != nullptr && ! facts.hasFlag (MIDIRoute::hidden);
}
