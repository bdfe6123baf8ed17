#include "netmidi/devices/PeerAlert.h"

#include <utility>

namespace Tr
{

using Tarv::BString;

static constexpr const char *accept = "netmidi.accept.", *reject = "netmidi.reject.";

PeerAlert::PeerAlert (const BString& alertId, const BString& idOfPeer) : Alert (alertId), peerId (idOfPeer)
{
    excludedViews.list.add (pageOf (peerId));
}

void PeerAlert::offerAccept()
{
    addButton (accept + peerId, "Accept", None);
}

void PeerAlert::offerReject (const char* label)
{
    addButton (reject + peerId, label, None);
}

void PeerAlert::offerPage (const char* label)
{
    addButton ("show." + pageOf (peerId), label, None);
}

std::optional<PeerAlert::Answer> PeerAlert::readAnswer (const BString& action)
{
    for (const auto& [prefix, isAccepted] : { std::pair{ accept, true }, { reject, false } })
        if (action.startsWith (prefix))
            return Answer{ isAccepted, action.substring (BString (prefix).length()) };
    return {};
}

} // namespace Tr
