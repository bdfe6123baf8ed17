#pragma once

#include <string>
#include <string_view>

namespace platform
{

// Makes text from the network fit for logs and lists: invalid UTF-8 and control characters become "?".
std::string toPrintable (std::string_view text);

} // namespace platform
