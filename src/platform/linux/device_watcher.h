#pragma once

namespace platform
{

// Posts platform::devicesChanged to all windows whenever a serial port came, went or got other rights, from
// now until the program ends. Further calls do nothing.
void watchSerialPorts();

} // namespace platform
