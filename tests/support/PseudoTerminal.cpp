#include "support/PseudoTerminal.h"

#include "platform/serial.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <gtest/gtest.h>
#include <poll.h>
#include <stdexcept>
#include <termios.h>
#include <unistd.h>
#include <utility>

// Returns the one folder for the whole test program. There is only one, because notices about ports watch the
// folder that was set first.
static const std::string& folderOfPorts()
{
    static const std::string folder = []
    {
        auto path = (std::filesystem::temp_directory_path() / "serial-XXXXXX").string();
        if (mkdtemp (path.data()) == nullptr)
            throw std::runtime_error ("no folder for serial ports");
        platform::setSerialFolder (path);
        return path;
    }();
    return folder;
}

PseudoTerminal::PseudoTerminal (int n) : number (n), link (folderOfPorts() + "/ttyUSB" + std::to_string (n))
{
    plugIn();
}

PseudoTerminal::~PseudoTerminal()
{
    unplug();
}

std::string PseudoTerminal::name() const
{
    return "COM" + std::to_string (33 + number);
}

void PseudoTerminal::plugIn()
{
    unplug();

    master = posix_openpt (O_RDWR | O_NOCTTY | O_CLOEXEC);
    char path[256];
    if (master < 0 || grantpt (master) != 0 || unlockpt (master) != 0
        || ptsname_r (master, path, sizeof (path)) != 0
        || (slave = ::open (path, O_RDWR | O_NOCTTY | O_CLOEXEC)) < 0)
        throw std::runtime_error ("no pseudo-terminal");

    // Otherwise bytes would be echoed or held back until the program has configured the port.
    termios settings;
    tcgetattr (slave, &settings);
    cfmakeraw (&settings);
    tcsetattr (slave, TCSANOW, &settings);

    std::filesystem::create_symlink (path, link);
}

void PseudoTerminal::unplug()
{
    // Removes the link first. Otherwise a program that notices the lost port and looks for it could still
    // find it.
    std::error_code ignored;
    std::filesystem::remove (link, ignored);
    for (int* end : { &master, &slave })
        if (*end >= 0)
            ::close (std::exchange (*end, -1));
}

void PseudoTerminal::write (const std::string& bytes)
{
    for (size_t sent = 0; sent < bytes.size();)
    {
        const auto count = ::write (master, bytes.data() + sent, bytes.size() - sent);
        ASSERT_TRUE (count > 0 || errno == EINTR);
        sent += count > 0 ? static_cast<size_t> (count) : 0;
    }
}

std::string PseudoTerminal::read (size_t count, int milliseconds)
{
    std::string bytes;
    pollfd end{ master, POLLIN, 0 };
    while (bytes.size() < count && poll (&end, 1, milliseconds) > 0)
    {
        char piece[4096];
        const auto size = ::read (master, piece, std::min (sizeof (piece), count - bytes.size()));
        if (size <= 0)
            break;
        bytes.append (piece, static_cast<size_t> (size));
    }
    return bytes;
}
