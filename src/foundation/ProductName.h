#pragma once

namespace Tarv
{

// What this program is called, to people and to its peers.
inline constexpr const char* productName = "Tarv Network";

} // namespace Tarv
