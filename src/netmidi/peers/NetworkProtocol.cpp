#include "netmidi/peers/NetworkProtocol.h"

#include <algorithm>
#include <iterator>

namespace Tr
{

const NetworkProtocol* findNetworkProtocol (const Tarv::BString& id)
{
    const auto* const found = std::find_if (std::begin (networkProtocols), std::end (networkProtocols),
                                            [&] (const auto& protocol) { return id == protocol.id; });
    return found == std::end (networkProtocols) ? nullptr : found;
}

Tarv::BString protocolDisplayName (const Tarv::BString& id)
{
    const auto* const protocol = findNetworkProtocol (id);
    return protocol == nullptr ? "" : protocol->name;
}

} // namespace Tr
