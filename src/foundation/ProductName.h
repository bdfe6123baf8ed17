#pragma once

namespace Tarv
{

// The name of this program for users and peers.
inline constexpr const char* productName = "Tarv Network";

} // namespace Tarv
