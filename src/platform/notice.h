#pragma once

#include <string>

namespace platform
{

// Shows a notice that stays when this program ends right afterwards. Waits up to 5 s until the desktop shows
// it. Both texts are plain text. Returns false if no desktop shows notices.
bool leaveNotice (const std::string& title, const std::string& text);

} // namespace platform
