#pragma once

struct _XDisplay;

namespace platform
{

// For each connection of Xlib: a lost one would end the process.
void outliveConnection (_XDisplay* display);

} // namespace platform
