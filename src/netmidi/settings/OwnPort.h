#pragma once

#include <atomic>

// The port of the program's own protocol, for its directory (UDP) and its server (TCP). No other socket may
// take it: that protocol starts later, and friends find this computer by the port.
namespace qtmnp
{

constexpr int usualPort = 37000;

inline std::atomic<int> wantedPort{ usualPort }; // the user's choice; 0: any

} // namespace qtmnp
