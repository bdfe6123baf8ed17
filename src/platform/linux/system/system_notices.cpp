#include "platform/system_notices.h"

#include "platform/linux/bus/sleep_notices.h"
#include "platform/linux/system/callee.h"
#include "platform/linux/system/serial_names.h"
#include "platform/system.h"

#include <cerrno>
#include <linux/rtnetlink.h>
#include <poll.h>
#include <sys/inotify.h>
#include <sys/socket.h>
#include <system_error>
#include <thread>
#include <unistd.h>

namespace platform
{

namespace
{

// Never deleted, because its thread runs until the process ends.
Callee<std::function<void (SystemNotice)>>& callee()
{
    static auto& theCallee = *new Callee<std::function<void (SystemNotice)>>;
    return theCallee;
}

void tell (SystemNotice notice)
{
    callee().call ([=] (const auto& function) { function (notice); });
}

// Whether one of the events is about a serial port.
bool tellsOfSerialPort (const char* events, const char* end)
{
    while (events < end)
    {
        const auto* event = reinterpret_cast<const inotify_event*> (events);
        if ((event->mask & IN_Q_OVERFLOW) != 0 || (event->len > 0 && toPortName (event->name)))
            return true;
        events += sizeof (inotify_event) + event->len;
    }
    return false;
}

// Returns a socket that reports changes of addresses and cables, or -1 if that is forbidden.
int openAddressNews()
{
    const int news = socket (AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, NETLINK_ROUTE);
    sockaddr_nl place{};
    place.nl_family = AF_NETLINK;
    place.nl_groups = RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR | RTMGRP_LINK;
    if (news >= 0 && bind (news, reinterpret_cast<const sockaddr*> (&place), sizeof place) == 0)
        return news;
    if (news >= 0)
        close (news);
    return -1;
}

// Reads all that has come. The content doesn't matter, nor whether some of it was lost.
void dropAll (int news)
{
    char message[4096];
    while (recv (news, message, sizeof message, 0) > 0 || errno == ENOBUFS || errno == EINTR)
        ;
}

void listen (int folder)
{
    setThreadName ("System");
    blockSignals();
    SleepNotices sleep ([] (bool isAwake)
                        { tell (isAwake ? SystemNotice::isAwake : SystemNotice::goesToSleep); });
    const int addressNews = openAddressNews();
    tell (SystemNotice::addressesChanged); // they may have changed before the socket was open
    for (;;)
    {
        pollfd sources[] = { { folder, POLLIN, 0 },
                             { sleep.getSocket(), POLLIN, 0 },
                             { addressNews, POLLIN, 0 } };
        if (poll (sources, 3, sleep.getTimeout()) < 0)
            continue;
        sleep.handleEvents();
        if (sources[2].revents != 0)
        {
            dropAll (addressNews);
            tell (SystemNotice::addressesChanged);
        }
        if (sources[0].revents == 0)
            continue;
        alignas (inotify_event) char events[4096];
        if (const auto size = read (folder, events, sizeof events);
            size > 0 && tellsOfSerialPort (events, events + size))
            tell (SystemNotice::serialPortsChanged);
    }
}

// Starts the thread "System". Returns the descriptor that reports changes in folders, or -1 if the descriptor
// or the thread can't be created.
int startListening()
{
    const int folder = inotify_init1 (IN_CLOEXEC);
    try
    {
        std::thread (listen, folder).detach();
        return folder;
    }
    catch (const std::system_error&)
    {
        close (folder);
        return -1;
    }
}

} // namespace

bool setSystemListener (std::function<void (SystemNotice)> function)
{
    const bool isWanted = function != nullptr;
    callee().set (std::move (function));
    if (! isWanted)
        return true;
    static const int folder = startListening();
    // IN_ATTRIB is needed, because the access rights are set a moment after a port appears.
    return inotify_add_watch (folder, serialFolder().c_str(), IN_CREATE | IN_DELETE | IN_ATTRIB) >= 0;
}

} // namespace platform
