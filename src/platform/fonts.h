#pragma once

#include <string>

namespace platform
{

// Returns the full path of an installed font that has the character, preferably a sans-serif one. Empty if
// there is none.
std::string fontFileFor (char32_t character);

} // namespace platform
