#include "app/MissingFriends.h"

#include "foundation/ErrorMessageCallback.h"
#include "qtmnp/hub/NetMidiClient.h"
#include "qtmnp/hub/NetMidiManagerImpl.h"

#include <vector>

using Tr::PeerKey;

MissingFriends::MissingFriends() : timer (this, 30000, false, "Missing friends")
{
    timer.start();
}

MissingFriends::~MissingFriends()
{
    timer.stopAndWait();
}

void MissingFriends::onTimer (Tarv::BTimer*)
{
    auto& manager = *Tr::NetMidiManagerImpl::getInstance();
    if (! manager.isDiscoveryRunning() || ! manager.isDiscoveryEnabled())
        return;
    std::vector<PeerKey> expected;
    for (const auto& client : manager.getClients().getAll())
        if (const auto target = client->getTarget(); target.pending)
            expected.push_back (target.identity.peer);
    // Many guests may be remembered. They count only if this computer is alone.
    const bool isAlone = manager.getDirectory()->getRemoteIdentities().empty();
    if (isAlone)
        for (const auto& client : manager.getServer().getRememberedClients())
            expected.push_back (client);

    Tarv::BString names;
    for (const auto& peer : expected)
        if (! manager.isInDirectory (peer) && manager.findSession (peer) == nullptr)
            names += (names.isEmpty() ? "\"" : ", \"") + peer.uniqueName() + "\"";
    if (names.isEmpty())
        return;
    if (isAlone)
        Tarv::logInfo (
            "For 30 s, this computer has found no other one, although it knows %s. If they are on, a "
            "firewall on this computer blocks UDP port %d, or the router or Wi-Fi keeps computers apart. "
            "Then use \"Connect to IP address...\".",
            names.c_str(), manager.getPort());
    else
        Tarv::logInfo (
            "For 30 s, this computer hasn't found %s, but it has found others. Perhaps that computer is "
            "off, or it has no network, or a firewall.",
            names.c_str());
}
