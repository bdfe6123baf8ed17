#pragma once

#include <string>

namespace platform
{

// For a program that ends right afterwards: returns once the desktop shows the notice, after 5 seconds at the
// latest. It stays there. Both texts are plain. False without a desktop that shows notices.
bool leaveNotice (const std::string& title, const std::string& text);

} // namespace platform
