#pragma once

#include <string>

namespace platform
{

// Full path of an installed font that has the character, sans-serif ones first. Empty when none has it.
std::string fontFileFor (char32_t character);

} // namespace platform
