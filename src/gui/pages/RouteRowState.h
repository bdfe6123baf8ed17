#pragma once

#include "gui/pages/PortFacts.h"

// What the row of a route looks like.
struct RouteRowState
{
    struct Side
    {
        Tarv::BString name;
        const char* prefix = "";
        bool isDimmed = false;
    };

    Side from, to;
    bool isEnabled = false;
    // Whether the route carries nothing because it would close a loop, here or at the peer.
    bool hasFeedback = false;
    bool hasProblem = false;
    float arrowOpacity = 1;

    explicit RouteRowState (const RouteFacts& facts);

    static bool isListed (const RouteFacts& facts);
};
