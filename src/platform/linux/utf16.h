#pragma once

#include <string>
#include <string_view>

// The texts of the interfaces that keep their Windows names are UTF-16, all others UTF-8.
// What is no valid text becomes U+FFFD.
namespace platform
{

std::u16string toUtf16 (std::string_view text);
std::string toUtf8 (std::u16string_view text);

} // namespace platform
