#include "netmidi/PeerPortRules.h"

#include "foundation/Utf8.h"
#include "netmidi/NetworkProtocol.h"

#include <algorithm>
#include <iterator>

namespace Tr
{

using Tarv::BString;
using Link = PeerPort::Link;

PeerPortDecision decidePeerPort (const std::vector<PeerPortLink>& links, const PeerPortSettings& settings)
{
    PeerPortDecision decision{ -1, settings.keepsDisconnected };
    for (size_t i = 0; i < links.size(); ++i)
    {
        const auto& [rank, link, hasPorts] = links[i];
        decision.stays |= link == Link::stands || link == Link::onItsWay
                          || (link == Link::expected && settings.keepsPending);
        if (link == Link::stands && hasPorts
            && (decision.playing < 0 || rank < links[static_cast<size_t> (decision.playing)].rank))
            decision.playing = static_cast<int> (i);
    }
    return decision;
}

int rankOfProtocol (const BString& protocolId)
{
    const auto* const protocol = findNetworkProtocol (protocolId);
    return static_cast<int> ((protocol == nullptr ? std::end (networkProtocols) : protocol)
                             - std::begin (networkProtocols));
}

BString makePeerPortName (const BString& name, const std::function<bool (const BString&)>& isTaken)
{
    auto unique = name;
    for (int number = 2; isTaken (unique); ++number)
    {
        const auto suffix = BString::format (" %d", number);
        const int room = std::max (name.length(), longestPeerPortName) - suffix.length();
        unique = Tarv::cutUtf8 (name, room).trim() + suffix;
    }
    return unique;
}

} // namespace Tr
