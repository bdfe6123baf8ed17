#pragma once

#include "foundation/BString.h"

#include <map>
#include <unordered_map>
#include <utility>
#include <vector>

namespace Tr
{

class MIDIAlias;
class MIDIRoute;

// Follows the routes from port to port and finds those that close a loop. All aliases of a port are one place
// here, because messages go from port to port.
//
// The two ports of a route are read when the route is added. Whether the route carries anything is read at
// every search. Not thread-safe.
class RouteFeedback
{
public:
    void add (const MIDIRoute& route);
    void clear();

    // Returns false if an alias of a route stands for another port by now. Then call `clear` and add the
    // routes again.
    bool isCurrent() const;

    // Whether messages that pass the route come back to its start. Also returns true if they reach a port in
    // two ways, and that port sends them on.
    bool closesLoop (const MIDIRoute& route);

    // Whether messages of one port reach the other. A single route between the two counts even while it
    // carries nothing.
    bool isRouted (const MIDIAlias& from, const MIDIAlias& to);

private:
    struct Link
    {
        const MIDIRoute* route;
        int to;
    };

    struct Port
    {
        int direction;
        Tarv::BString name;
        int place;
    };

    int placeOf (const MIDIAlias& alias);

    std::unordered_map<const MIDIAlias*, Port> ports;
    std::map<std::pair<int, Tarv::BString>, int> places; // by direction and name in lower case
    std::vector<std::vector<Link>> linksFrom;            // by place, in the order of the routes
};

} // namespace Tr
