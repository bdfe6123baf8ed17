#include "platform/system.h"

#include <csignal>
#include <fcntl.h>
#include <spawn.h>
#include <string_view>
#include <strings.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace platform
{

static bool startsWith (const std::string& text, std::string_view start)
{
    return text.size() > start.size() && strncasecmp (text.data(), start.data(), start.size()) == 0;
}

bool openUrl (const std::string& address)
{
    if (! startsWith (address, "http://") && ! startsWith (address, "https://"))
        return false;

    // The browser outlives this program: it shares no terminal with it, and gets the signals that this
    // thread may have blocked.
    posix_spawnattr_t attributes;
    posix_spawnattr_init (&attributes);
    posix_spawnattr_setflags (&attributes, POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGMASK);
    sigset_t none;
    sigemptyset (&none);
    posix_spawnattr_setsigmask (&attributes, &none);

    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init (&files);
    for (const int stream : { STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO })
        posix_spawn_file_actions_addopen (&files, stream, "/dev/null", O_RDWR, 0);

    std::string program = "xdg-open", argument = address;
    char* const words[] = { program.data(), argument.data(), nullptr };
    pid_t browser = 0;
    const bool started = posix_spawnp (&browser, words[0], &files, &attributes, words, environ) == 0;
    posix_spawn_file_actions_destroy (&files);
    posix_spawnattr_destroy (&attributes);

    if (started)
        std::thread ([browser] { waitpid (browser, nullptr, 0); }).detach();
    return started;
}

} // namespace platform
