#include "midi/routing/RouteFeedback.h"

#include "midi/routing/MIDIAlias.h"
#include "midi/routing/MIDIRoute.h"

#include <algorithm>

namespace Tr
{

int RouteFeedback::placeOf (const MIDIAlias& alias)
{
    const auto known = ports.find (&alias);
    if (known != ports.end())
        return known->second.place;

    const auto direction = alias.getDirection();
    const auto name = alias.getPortName();
    const auto next = static_cast<int> (linksFrom.size());
    const auto place = places.try_emplace ({ direction, name.lowerCase() }, next).first->second;
    if (place == next)
        linksFrom.emplace_back();
    ports[&alias] = { direction, name, place };
    return place;
}

void RouteFeedback::add (const MIDIRoute& route)
{
    const auto* from = route.getFrom();
    const auto* to = route.getTo();
    if (from == nullptr || to == nullptr)
        return;

    const Link link{ &route, placeOf (*to) };
    linksFrom[static_cast<size_t> (placeOf (*from))].push_back (link);
}

void RouteFeedback::clear()
{
    ports.clear();
    places.clear();
    linksFrom.clear();
}

bool RouteFeedback::isCurrent() const
{
    return std::all_of (ports.begin(), ports.end(),
                        [] (const auto& entry)
                        {
                            const auto& [alias, port] = entry;
                            return alias->getDirection() == port.direction
                                   && alias->getPortName().equals (port.name, true);
                        });
}

bool RouteFeedback::closesLoop (const MIDIRoute& route)
{
    const auto* start = route.getFrom();
    const auto* end = route.getTo();
    if (start == nullptr || end == nullptr || ! end->isValid())
        return false;

    const auto from = static_cast<size_t> (placeOf (*start));
    std::vector<size_t> toVisit{ static_cast<size_t> (placeOf (*end)) };
    std::vector<bool> visited (linksFrom.size());
    visited[from] = true;
    while (! toVisit.empty())
    {
        const auto place = toVisit.back();
        toVisit.pop_back();
        if (visited[place])
            return true;

        // A port counts as visited only if it sends something on. Other ports can't be part of a loop, even
        // if several routes lead to them.
        for (const auto& link : linksFrom[place])
            if (link.route->isEligible())
            {
                visited[place] = true;
                toVisit.push_back (static_cast<size_t> (link.to));
            }
    }
    return false;
}

bool RouteFeedback::isRouted (const MIDIAlias& from, const MIDIAlias& to)
{
    const auto start = placeOf (from);
    const auto end = placeOf (to);
    std::vector<int> toVisit{ start };
    std::vector<bool> visited (linksFrom.size());
    while (! toVisit.empty())
    {
        const auto place = toVisit.back();
        toVisit.pop_back();
        if (place == end)
            return true;
        if (visited[static_cast<size_t> (place)])
            continue;

        visited[static_cast<size_t> (place)] = true;
        for (const auto& link : linksFrom[static_cast<size_t> (place)])
            if (link.route->isEligible()
                || (place == start && link.to == end && ! link.route->hasFlag (MIDIRoute::deleted)))
                toVisit.push_back (link.to);
    }
    return false;
}

} // namespace Tr
