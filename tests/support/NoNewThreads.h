#pragma once

#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace support
{

// While this object lives, the system refuses new threads to the calling thread. The limit doesn't apply to
// root, so the thread has another user id meanwhile.
class NoNewThreads
{
public:
    NoNewThreads()
    {
        syscall (SYS_setresuid, 1234, 1234, -1);
        getrlimit (RLIMIT_NPROC, &before);
        const rlimit none{ 0, before.rlim_max };
        setrlimit (RLIMIT_NPROC, &none);
    }

    ~NoNewThreads()
    {
        setrlimit (RLIMIT_NPROC, &before);
        syscall (SYS_setresuid, 0, 0, -1);
    }

    NoNewThreads (const NoNewThreads&) = delete;
    NoNewThreads& operator= (const NoNewThreads&) = delete;

private:
    rlimit before{};
};

} // namespace support
