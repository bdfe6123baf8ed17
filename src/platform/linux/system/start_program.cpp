#include "platform/linux/system/start_program.h"

#include <csignal>
#include <fcntl.h>
#include <spawn.h>
#include <unistd.h>

namespace platform
{

pid_t startProgram (std::vector<std::string> words)
{
    // The program shares no terminal with this one. It also gets the signals that this thread may have
    // blocked.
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

    std::vector<char*> pointers;
    for (auto& word : words)
        pointers.push_back (word.data());
    pointers.push_back (nullptr);
    pid_t program = 0;
    const bool isStarted =
        posix_spawnp (&program, pointers[0], &files, &attributes, pointers.data(), environ) == 0;
    posix_spawn_file_actions_destroy (&files);
    posix_spawnattr_destroy (&attributes);
    return isStarted ? program : 0;
}

} // namespace platform
