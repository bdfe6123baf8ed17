#include "qtmnp/discovery/NetMidiDirectory.h"

#include "foundation/Clock.h"

#include <algorithm>

namespace Tr
{

NetMidiDirectory::NetMidiDirectory (Owner& manager) :
    UDP_MIDI_Directory ("NetDirectory"),
    owner (manager),
    coalescer (this, 300, false, "DirectoryListenerCoalescer")
{
}

NetMidiDirectory::~NetMidiDirectory()
{
    stop();
    coalescer.stopAndWait();
}

// Each change puts the notice off, but not for ever: somebody may send changes
// without end.
void NetMidiDirectory::scheduleNotice()
{
    const auto now = Tarv::longMillisecondsSinceStart();
    int64_t first = -1;
    if (firstChange.compare_exchange_strong (first, now) || now - first < 1000)
        coalescer.start();
}

void NetMidiDirectory::onTimer (Tarv::BTimer*)
{
    firstChange = -1;
    owner.directoryChanged();
}

std::vector<NetMidiIdentity> NetMidiDirectory::getRemoteIdentities() const
{
    const std::lock_guard hold (seenLock);
    auto identities = UDP_MIDI_Directory::getRemoteIdentities();
    std::vector<PeerKey> named; // Nobody loses his name on his way to another address.
    for (const auto& known : seen)
        named.push_back (known.identity.peer);
    std::erase_if (
        seen, [&] (const Seen& known)
        { return std::find (identities.begin(), identities.end(), known.identity) == identities.end(); });
    for (auto& identity : identities)
    {
        identity.peer = findSeen (identity);
        if (identity.peer)
            continue;
        const Peers::Places place{ identity.address };
        std::vector<PeerKey> others; // One who moves may still be listed at his old address.
        for (const auto& known : seen)
            if (! known.identity.name.equals (identity.name, true))
                others.push_back (known.identity.peer);
        identity.peer = Peers::instance()->find (identity.name, identity.id, place, others);
        seen.push_back ({ identity, Peers::instance()->see (identity.peer, place) });
    }
    return identities;
}

PeerKey NetMidiDirectory::findSeen (const NetMidiIdentity& identity) const
{
    const auto known =
        std::find_if (seen.begin(), seen.end(), [&] (const Seen& peer) { return peer.identity == identity; });
    return known == seen.end() ? PeerKey() : known->identity.peer;
}

double NetMidiDirectory::lastContactTime (const NetMidiIdentity& identity)
{
    PeerKey peer;
    {
        const std::lock_guard hold (seenLock);
        peer = findSeen (identity);
    }
    return std::max (UDP_MIDI_Directory::lastContactTime (identity), owner.lastContactTime (peer));
}

qResult NetMidiDirectory::restartSocket()
{
    owner.checkHostNameChange();
    return UDP_MIDI_Directory::restartSocket();
}

} // namespace Tr
