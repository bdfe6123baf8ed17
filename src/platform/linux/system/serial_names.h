#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace platform
{

// Returns the port name of a file in the serial folder: "COM1" for ttyS0, "COM33" for ttyUSB0, "COM65" for
// ttyACM0, with 32 numbers of each kind. Returns none for other files.
std::optional<std::string> toPortName (std::string_view fileName);

// Returns the folder of the ports: /dev, unless a test has chosen another one.
std::string serialFolder();
void chooseSerialFolder (const std::string& path);

} // namespace platform
