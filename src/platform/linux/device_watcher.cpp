#include "platform/linux/device_watcher.h"

#include "platform/linux/serial_names.h"
#include "platform/messages.h"
#include "platform/system.h"

#include <cerrno>
#include <mutex>
#include <sys/inotify.h>
#include <system_error>
#include <thread>
#include <unistd.h>

namespace platform
{

// True when one of the events is about a serial port.
static bool tellsOfSerialPort (const char* events, const char* end)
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

static void watch (int notices)
{
    setThreadName ("Device watcher");
    blockSignals();

    alignas (inotify_event) char events[4096];
    for (;;)
    {
        const auto size = ::read (notices, events, sizeof (events));
        if (size > 0)
        {
            if (tellsOfSerialPort (events, events + size))
                postToAllWindows (platform::devicesChanged, 0, 0);
        }
        else if (size == 0 || errno != EINTR)
            break;
    }
    ::close (notices);
}

void watchSerialPorts()
{
    static std::once_flag started;
    std::call_once (
        started,
        []
        {
            const int notices = inotify_init1 (IN_CLOEXEC);
            if (notices < 0)
                return;

            // The rights are set a moment after the port appears.
            if (inotify_add_watch (notices, serialFolder().c_str(), IN_CREATE | IN_DELETE | IN_ATTRIB) < 0)
            {
                ::close (notices);
                return;
            }

            // Without a thread, ports are read again only when something asks.
            try
            {
                std::thread (watch, notices).detach();
            }
            catch (const std::system_error&)
            {
                ::close (notices);
            }
        });
}

} // namespace platform
