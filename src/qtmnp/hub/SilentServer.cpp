#include "qtmnp/hub/SilentServer.h"

#include <algorithm>

namespace Tr
{

bool isBypassed (const SilentServer& server)
{
    if (server.lastHeard <= server.since)
        return false;
    const auto& own = server.ownAddresses;
    const bool hasOwnEnd = server.ownEnd.isLoopback()
                           || std::any_of (own.begin(), own.end(), [&] (const Tarv::BNetAddress& address)
                                           { return address.sameHost (server.ownEnd); });
    return ! hasOwnEnd || ! (server.place == server.called);
}

} // namespace Tr
