#include "netmidi/peers/NetMIDIDeviceIdentity.h"

#include <algorithm>

namespace Tr
{

using Tarv::BNetAddress;
using Tarv::BString;

BString NetMIDIDeviceIdentity::firstAddressText (int defaultPort) const
{
    return addresses.isEmpty() ? BString() : addresses[0].toIPString (defaultPort);
}

BString NetMIDIDeviceIdentity::addressesToString() const
{
    BString text;
    for (const auto& address : addresses)
        if (address.isIP())
            text += (text.isEmpty() ? "" : ", ") + address.toDisplayString (0);
    return text;
}

bool NetMIDIDeviceIdentity::hasAddress (const BNetAddress& address, int defaultPort) const
{
    return std::any_of (addresses.begin(), addresses.end(),
                        [&] (const BNetAddress& own)
                        { return own.equalsWithDefaultPort (address, defaultPort); });
}

bool NetMIDIDeviceIdentity::sameAddresses (const Tarv::BList<BNetAddress>& other) const
{
    return addresses.size() == other.size()
           && std::all_of (other.begin(), other.end(),
                           [&] (const BNetAddress& address) { return addresses.contains (address); });
}

bool NetMIDIDeviceIdentity::sharesAddress (const Tarv::BList<BNetAddress>& other) const
{
    return std::any_of (other.begin(), other.end(),
                        [&] (const BNetAddress& address) { return addresses.contains (address); });
}

Tarv::BList<BNetAddress> NetMIDIDeviceIdentity::getPlaces() const
{
    auto places = addresses;
    if (! hostName.isEmpty())
    {
        BNetAddress host;
        host.name = hostName;
        places.add (host);
    }
    return places;
}

bool NetMIDIDeviceIdentity::isAt (const BNetAddress& address) const
{
    return std::any_of (addresses.begin(), addresses.end(),
                        [&] (const BNetAddress& own) { return own.sameEndpoint (address); });
}

bool NetMIDIDeviceIdentity::isAtHostOf (const BNetAddress& address) const
{
    return std::any_of (addresses.begin(), addresses.end(),
                        [&] (const BNetAddress& own) { return own.sameHost (address); });
}

bool NetMIDIDeviceIdentity::isAtHostOf (const Tarv::BList<BNetAddress>& others) const
{
    return std::any_of (others.begin(), others.end(),
                        [this] (const BNetAddress& other) { return isAtHostOf (other); });
}

void NetMIDIDeviceIdentity::promoteAddress (const BNetAddress& address)
{
    const auto promoted = address; // It may be an element of the list.
    const int index = addresses.indexOf (promoted);
    if (index == 0)
        return;
    addresses.removeAt (index);
    addresses.insertAt (0, promoted);
}

} // namespace Tr
