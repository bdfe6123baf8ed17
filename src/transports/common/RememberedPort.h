#pragma once

#include "foundation/BString.h"
#include "foundation/net/BSocketUDP.h"

namespace Tr
{

// Opens the socket at the port that is stored under "LastPort." and this name, or at any free one when that
// is taken, and stores what it got: peers and firewalls may know it. The socket reaches IPv4 and IPv6 peers.
// 0 when there is no port to be had. The computer's own endpoint keeps its port with a new name: when the
// program was killed nobody has withdrawn the old one, and at another port that would be somebody else.
int openRememberedPort (Tarv::BSocketUDP& socket, const Tarv::BString& settingsSection,
                        const Tarv::BString& name, bool keepsPortWithNewName = false);

// That one starts later, and friends find this computer by it: no other socket may have it.
bool isPortOfOwnProtocol (int port);

// After the socket has told that it could not have the wanted port, which sounds worse than it is.
void tellOfOtherPort (int wantedPort, int usedPort);

} // namespace Tr
