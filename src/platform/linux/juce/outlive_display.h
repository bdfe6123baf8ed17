#pragma once

struct _XDisplay;

namespace platform
{

// Call this for each connection of Xlib. Otherwise the process ends when the connection is lost.
void outliveConnection (_XDisplay* display);

} // namespace platform
