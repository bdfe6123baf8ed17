#pragma once

namespace Tarv
{

// Whether the desktop wants applications to be dark. Thread-safe.
bool isSystemDarkMode();

} // namespace Tarv
