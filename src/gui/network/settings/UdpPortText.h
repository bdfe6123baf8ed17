#pragma once

#include "foundation/BString.h"

#include <optional>

// Reads a port that the user typed. Ignores blanks around it. Returns nothing if it is invalid or below 1024,
// because those ports belong to the system.
std::optional<int> parseUdpPort (const Tarv::BString& text);
