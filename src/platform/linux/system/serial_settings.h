#pragma once

#include "platform/serial.h"

#include <optional>

namespace platform
{

// Returns the control flags of a terminal line for the settings that SerialLine::configure takes. Returns
// none if a line can't have these settings.
std::optional<unsigned> toControlFlags (int baudRate, int dataBits, int parity, int stopBits);

// Whether the actual baud rate is close enough to the wanted one. A driver that doesn't support a rate takes
// the nearest one and reports no error.
bool isSameRate (int wanted, unsigned actual);

// Gives the open port these settings, raw bytes and no flow control.
SerialLine::ConfigureResult configureSerialPort (int port, int baudRate, int dataBits, int parity,
                                                 int stopBits);

// Tells a USB adapter to deliver received data at once, if it can. Otherwise it may hold the data for 16 ms.
void speedUpReading (int port);

} // namespace platform
