#pragma once

#include "foundation/BStringList.h"
#include "foundation/Clock.h"

#include <map>
#include <optional>
#include <string>

namespace Tarv
{

// Notices when a network card of this computer loses its connection, and when it has one again. So the log
// tells which cable is loose: that of this computer, or that of a peer.
class CardLinks
{
public:
    // Takes the names of all cards, and whether each has a connection now. Returns lines for the log.
    BStringList update (const std::map<std::string, bool>& cards, Time now);

private:
    std::map<std::string, std::optional<Time>> lostSince; // no time while the card has a connection
};

} // namespace Tarv
