// In a file of its own, because this header, which allows any baud rate, can't be used together with
// <termios.h>.
#include "platform/linux/system/serial_settings.h"

#include <asm/termbits.h>
#include <cstdint>
#include <cstdlib>
#include <linux/serial.h>
#include <sys/ioctl.h>

namespace platform
{

std::optional<unsigned> toControlFlags (int baudRate, int dataBits, int parity, int stopBits)
{
    constexpr unsigned sizes[] = { CS5, CS6, CS7, CS8 };
    constexpr unsigned parities[] = { 0, PARENB | PARODD, PARENB, PARENB | PARODD | CMSPAR, PARENB | CMSPAR };

    // For the system, a rate of 0 means to hang up.
    if (baudRate < 1 || dataBits < 5 || dataBits > 8 || parity < 0 || parity > 4 || stopBits < 0
        || stopBits > 2)
        return {};

    return BOTHER | CREAD | CLOCAL | HUPCL | sizes[dataBits - 5] | parities[parity]
           | (stopBits > 0 ? CSTOPB : 0u);
}

bool isSameRate (int wanted, unsigned actual)
{
    return std::abs (int64_t{ actual } - wanted) * 100 <= int64_t{ wanted } * 3;
}

SerialLine::ConfigureResult configureSerialPort (int port, int baudRate, int dataBits, int parity,
                                                 int stopBits)
{
    termios2 settings;
    if (ioctl (port, TCGETS2, &settings) != 0)
        return SerialLine::ConfigureResult::cannotReadSettings;

    const auto flags = toControlFlags (baudRate, dataBits, parity, stopBits);
    if (! flags)
        return SerialLine::ConfigureResult::cannotChangeSettings;

    settings.c_iflag = 0;
    settings.c_oflag = 0;
    settings.c_lflag = 0;
    settings.c_cflag = *flags;
    settings.c_ispeed = settings.c_ospeed = static_cast<speed_t> (baudRate);

    // With VMIN 0, a port without data and an unplugged one would look alike.
    settings.c_cc[VMIN] = 1;
    settings.c_cc[VTIME] = 0;
    const bool isSet = ioctl (port, TCSETS2, &settings) == 0 && ioctl (port, TCGETS2, &settings) == 0
                       && isSameRate (baudRate, settings.c_ospeed);
    return isSet ? SerialLine::ConfigureResult::ok : SerialLine::ConfigureResult::cannotChangeSettings;
}

void speedUpReading (int port)
{
    serial_struct driver;
    if (ioctl (port, TIOCGSERIAL, &driver) != 0)
        return;
    driver.flags |= ASYNC_LOW_LATENCY;
    ioctl (port, TIOCSSERIAL, &driver);
}

} // namespace platform
