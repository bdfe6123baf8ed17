#pragma once

#include "foundation/BList.h"
#include "foundation/BString.h"
#include "foundation/net/BNetAddress.h"

#include <map>

namespace Tr
{

// What one side of a network MIDI connection is called and where it is reached. A value.
struct NetMIDIDeviceIdentity
{
    Tarv::BString name;        // as the peer calls itself
    Tarv::BString displayName; // given by the user; empty when none
    Tarv::BString instanceId;  // tells two instances of one product apart, where the protocol has such an id
    Tarv::BString hostName;
    Tarv::BList<Tarv::BNetAddress> addresses;          // the preferred one first
    std::map<Tarv::BString, Tarv::BString> properties; // of the protocol, for example TXT entries

    // What he calls himself, and others may too: only to find out who he is. What people read is
    // NetMIDIDeviceBase::getVisibleName.
    Tarv::BString getOwnName() const { return displayName.isEmpty() ? name : displayName; }

    Tarv::BString getPlainName() const { return name.isEmpty() ? displayName : name; }

    // Either of the two names above, byte for byte.
    bool goesBy (const Tarv::BString& text) const { return getPlainName() == text || getOwnName() == text; }

    // As a number; the port only when it is not the default one. Empty without an address.
    Tarv::BString firstAddressText (int defaultPort) const;
    Tarv::BString addressesToString() const; // for the log, joined by ", "

    bool hasAddress (const Tarv::BNetAddress& address, int defaultPort) const;

    // Addresses are equal when their ports are, too.
    bool sameAddresses (const Tarv::BList<Tarv::BNetAddress>& other) const; // in any order
    bool sharesAddress (const Tarv::BList<Tarv::BNetAddress>& other) const;

    Tarv::BList<Tarv::BNetAddress> getPlaces() const; // with the host name, as an entry without an address

    // Without a port it is any at that host.
    bool isAt (const Tarv::BNetAddress& address) const;

    // Whatever the port.
    bool isAtHostOf (const Tarv::BNetAddress& address) const;
    bool isAtHostOf (const Tarv::BList<Tarv::BNetAddress>& others) const; // one of them

    // Makes it the first one; adds it when it is missing.
    void promoteAddress (const Tarv::BNetAddress& address);
};

} // namespace Tr
