#pragma once

#include "foundation/BString.h"

#include <optional>

// A port that a user typed. Blanks around it don't count; those below 1024 are the system's.
std::optional<int> parseUdpPort (const Tarv::BString& text);
