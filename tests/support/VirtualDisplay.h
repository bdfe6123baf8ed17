#pragma once

#include "support/JackServer.h"

#include <cstdlib>
#include <fcntl.h>
#include <memory>
#include <stdexcept>
#include <string>
#include <unistd.h>

namespace support
{

// Runs an X server without a screen, for this test and the programs that it starts while this object lives.
// There is no window manager. The server's socket has no file, so it never gets in the way of the developer's
// own display.
class VirtualDisplay
{
public:
    // `screen` is width, height and bits of colour. `resolution` is in dots per inch.
    explicit VirtualDisplay (const std::string& screen = "800x600x24", int resolution = 96)
    {
        // Repeated, because a server ends if another one takes the same number at the same time.
        std::string number;
        for (int attempt = 0; number.empty() && attempt < 20; ++attempt)
            number = start (screen, resolution);
        if (number.empty())
            throw std::runtime_error ("the X server does not start");
        setenv ("DISPLAY", (":" + number).c_str(), 1);
    }

    ~VirtualDisplay() { unsetenv ("DISPLAY"); }

    VirtualDisplay (const VirtualDisplay&) = delete;
    VirtualDisplay& operator= (const VirtualDisplay&) = delete;

    void freeze() { server->freeze(); }

private:
    // The server picks a free number and writes it, with a line end, once programs can connect. Without
    // -noreset the server would reset whenever its last client leaves, and would disconnect a client that
    // comes at this moment.
    std::string start (const std::string& screen, int resolution)
    {
        int ends[2];
        if (pipe (ends) != 0 || fcntl (ends[0], F_SETFD, FD_CLOEXEC) != 0)
            throw std::runtime_error ("no pipe");
        server = std::make_unique<LaunchedProgram> (std::vector<std::string>{
            "Xvfb", "-displayfd", std::to_string (ends[1]), "-nolisten", "unix", "-nolisten", "tcp",
            "-noreset", "-dpi", std::to_string (resolution), "-screen", "0", screen });
        close (ends[1]);

        std::string number;
        for (char c = 0; read (ends[0], &c, 1) == 1 && c != '\n';)
            number += c;
        close (ends[0]);
        return number;
    }

    std::unique_ptr<LaunchedProgram> server;
};

} // namespace support
