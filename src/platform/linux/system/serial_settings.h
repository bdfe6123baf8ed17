#pragma once

#include "platform/serial.h"

#include <optional>

namespace platform
{

// The control flags of a terminal line for the settings that SerialLine::configure takes. None when a
// line can't have them.
std::optional<unsigned> toControlFlags (int baudRate, int dataBits, int parity, int stopBits);

// Whether the two ends still understand each other. A driver that can't make a rate takes the nearest one
// and reports no error.
bool isSameRate (int wanted, unsigned actual);

// Gives the open port these settings, raw bytes and no flow control.
SerialLine::ConfigureResult configureSerialPort (int port, int baudRate, int dataBits, int parity,
                                                 int stopBits);

// Adapters for USB may hold for 16 ms what they have received; one that can do without is told to.
void speedUpReading (int port);

} // namespace platform
