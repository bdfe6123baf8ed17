#pragma once

namespace Tarv
{

// True when the desktop wants applications to be dark. Any thread.
bool isSystemDarkMode();

} // namespace Tarv
