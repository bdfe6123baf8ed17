#include "qtmnp/hub/MatchName.h"

#include "netmidi/Peers.h"

namespace Tr
{

using Tarv::BString;

const NetMidiIdentity* findIdentityByName (const std::vector<NetMidiIdentity>& peers, const BString& wanted)
{
    std::vector<BString> names;
    for (const auto& peer : peers)
        names.push_back (peer.name);
    const int index = matchName (names, wanted);
    return index < 0 ? nullptr : &peers[static_cast<size_t> (index)];
}

} // namespace Tr
