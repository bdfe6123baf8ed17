#pragma once

#include <string>
#include <string_view>

namespace platform
{

// Texts from the network go to logs and lists: what is no UTF-8, and what would break a line, becomes "?".
std::string toPrintable (std::string_view text);

} // namespace platform
