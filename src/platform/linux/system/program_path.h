#pragma once

#include <string>

namespace platform
{

// Full path of a running program, by its number or "self"; empty when unknown.
std::string programPathOf (const std::string& process);

} // namespace platform
