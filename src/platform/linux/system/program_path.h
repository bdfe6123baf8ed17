#pragma once

#include <string>

namespace platform
{

// Returns the full path of a running program. `process` is its number or "self". Empty if unknown.
std::string programPathOf (const std::string& process);

} // namespace platform
