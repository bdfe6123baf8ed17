#include "qtmnp/hub/NetMidiSearch.h"

#include "foundation/net/BNetAddressLookup.h"
#include "netmidi/devices/NetMIDIFactoryBase.h"
#include "qtmnp/discovery/NetMidiDirectory.h"

#include <algorithm>
#include <set>

namespace Tr
{

using Tarv::BString;

// Finds a peer that is or was present over another protocol, because its server may appear soon. It isn't a
// stranger that only waits to be accepted.
static PeerKey findInOtherProtocols (const BString& name)
{
    PeerKey found;
    NetMIDIFactoryBase::families().callOldestFirst (
        [&] (const NetMIDIFactoryBase& family)
        {
            for (const auto& device : family.getDevices())
            {
                const bool wasPresent = device->supportsManualAddress() && ! device->isAwaitingAcceptance();
                if (! found && (device->present || wasPresent) && ! device->deleted
                    && device->getPeerKey().uniqueName().equals (name, true))
                    found = device->getPeerKey();
            }
        });
    return found;
}

// Part of a name isn't enough, because the peer that is meant may not be present yet. If a friend is known by
// this name and is absent, a device that merely uses the same name isn't meant.
PeerKey findServerToConnect (const NetMidiDirectory& directory, const BString& name)
{
    const auto peers = directory.getRemoteIdentities();
    const auto known = Peers::instance()->findByWholeName (name);
    for (const auto& peer : peers)
        if (known ? peer.peer == known
                  : ! Tarv::isAddress (name) && peer.peer.uniqueName().trim().equals (name, true))
            return peer.peer;
    if (const auto place = Tarv::parseAddress (name); place.hasAddress())
    {
        const auto found = std::find_if (
            peers.begin(), peers.end(), [&] (const auto& peer) { return peer.address.sameEndpoint (place); });
        return found == peers.end() ? PeerKey() : found->peer;
    }
    if (const auto expected = Peers::instance()->findExpected (name))
        return expected;
    const auto bearsName = [&] (const auto& peer) { return peer.name.equals (name, true); };
    const auto present =
        std::any_of (peers.begin(), peers.end(), bearsName) ? PeerKey() : findInOtherProtocols (name);
    return present ? present : directory.findOrExpect (name);
}

std::optional<NetMidiIdentity> findToDisconnect (const std::vector<NetMidiIdentity>& known,
                                                 const BString& name)
{
    std::set<PeerKey> peers;
    for (const auto& identity : known)
        if (identity.peer)
            peers.insert (identity.peer);
    const auto peer = Peers::instance()->findByText (name, { peers.begin(), peers.end() });
    const auto meant = std::find_if (known.begin(), known.end(),
                                     // An address without a peer has only its name.
                                     [&] (const NetMidiIdentity& identity)
                                     { return identity.peer == peer && (peer || identity.name == name); });
    return meant == known.end() ? std::nullopt : std::optional (*meant);
}

} // namespace Tr
