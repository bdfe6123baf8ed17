#pragma once

#include "foundation/net/BNetAddress.h"

namespace Tr
{

// What a client knows while its server doesn't answer in their session. Times are in seconds.
struct SilentServer
{
    double since = 0;
    double lastHeard = 0;            // by the directory, at the place below
    Tarv::BNetAddress place, called; // where it is, and where the session leads
    bool hasOwnEnd = true;           // This computer still has the address of its end.

    // Whether the server can be reached, but not by this connection: one of the two has moved. A connection
    // that is only held up goes on, since all that was played meanwhile still arrives.
    bool isBypassed() const { return lastHeard > since && ! (hasOwnEnd && place == called); }
};

} // namespace Tr
