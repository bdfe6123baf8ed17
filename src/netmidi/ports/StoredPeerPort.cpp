#include "netmidi/ports/StoredPeerPort.h"

#include <algorithm>

namespace Tr
{

using Tarv::BString;
using Tarv::BVar;

BVar writePeerPorts (const StoredPeerPorts& ports)
{
    auto guests = std::ranges::count_if (ports, &StoredPeerPort::isGuest);
    auto list = BVar::makeArray();
    for (const auto& port : ports)
    {
        if (port.isGuest && guests-- > static_cast<std::ptrdiff_t> (maxStoredGuests))
            continue;
        auto object = BVar::makeObject();
        object.setMember ("Peer", port.peer);
        if (! port.part.isEmpty())
            object.setMember ("Part", port.part);
        object.setMember ("Name", port.name);
        object.setMember ("Example", port.example);
        object.setMember ("Sides", port.sides);
        if (port.isGuest)
            object.setMember ("Guest", true);
        list.asArray().add (object);
    }
    return list;
}

StoredPeerPorts readPeerPorts (const BVar& list)
{
    StoredPeerPorts ports;
    for (const auto& object : list.getElements())
    {
        const auto sides = object.getMember ("Sides").getInt() & PeerPort::both;
        StoredPeerPort port{ object.getMember ("Peer").getText(),
                             object.getMember ("Part").getText(),
                             object.getMember ("Name").getText(),
                             object.getMember ("Example").getText(),
                             static_cast<uint8_t> (sides == 0 ? PeerPort::both : sides),
                             object.getMemberBool ("Guest", false) };
        if (! port.peer.isEmpty())
            ports.push_back (std::move (port));
    }
    return ports;
}

BString makeExampleName()
{
    return PeerPort::naming.load() ("Peer");
}

} // namespace Tr
