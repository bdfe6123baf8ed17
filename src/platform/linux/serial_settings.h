#pragma once

#include "platform/serial.h"

#include <optional>

namespace platform
{

// The control flags of a terminal line for the settings that SerialLine::configure takes. None when a
// line can't have them.
std::optional<unsigned> toControlFlags (int baudRate, int dataBits, int parity, int stopBits);

// Gives the open port these settings, raw bytes and no flow control.
SerialLine::ConfigureResult configureSerialPort (int port, int baudRate, int dataBits, int parity,
                                                 int stopBits);

} // namespace platform
