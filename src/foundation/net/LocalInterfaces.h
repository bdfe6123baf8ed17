#pragma once

#include "foundation/BList.h"
#include "foundation/net/BNetAddress.h"

namespace Tarv
{

// The addresses of this computer without those of its loopback interface, in the system's order, with
// port 0. False when the system could not be asked; the list is then empty and says nothing.
bool getAdapterAddresses (BList<BNetAddress>& out, bool includeIPv6);

// The IPv4 broadcast addresses of the interfaces that have one, with port 0, and at the same places the
// netmasks. Two interfaces in one network give the same address twice. Both lists are empty when the
// system could not be asked.
void getInterfaceList (BList<BNetAddress>& broadcasts, BList<BNetAddress>* netmasks = nullptr);

// Whether this computer has this address. It may not be able to tell.
bool isOwnAddress (const BNetAddress&, bool whenUnknown = false);

// Whether this IPv4 address lies in a network of this computer: no router stands between the two.
bool isInOwnNetwork (const BNetAddress&);

} // namespace Tarv
