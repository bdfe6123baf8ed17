#include "platform/linux/bus/sleep_notices.h"

#include <unistd.h>
#include <utility>

namespace platform
{

static constexpr auto service = "org.freedesktop.login1";
static constexpr auto path = "/org/freedesktop/login1";
static constexpr auto manager = "org.freedesktop.login1.Manager";

SleepNotices::SleepNotices (std::function<void (bool)> function) : tell (std::move (function))
{
    bus.hear ("type='signal',sender='org.freedesktop.login1',path='/org/freedesktop/login1',"
              "interface='org.freedesktop.login1.Manager',member='PrepareForSleep'");
    askForLock();
}

SleepNotices::~SleepNotices()
{
    dropLock();
}

void SleepNotices::askForLock()
{
    question =
        bus.send (makeBusCall (service, path, manager, "Inhibit",
                               { "sleep", "Tarv Network", "Notes that sound have to end first", "delay" }));
}

void SleepNotices::dropLock()
{
    question = 0; // if the lock is granted later, it is closed at once
    if (const int held = std::exchange (lock, -1); held >= 0)
        close (held);
}

void SleepNotices::handleEvents()
{
    bus.work ([this] (DBusMessage& message) { handleMessage (message); });
    if (bus.getSocket() < 0)
        dropLock(); // Without the bus, no notice would say when to release the lock.
}

void SleepNotices::handleMessage (DBusMessage& message)
{
    if (dbus_message_get_type (&message) == DBUS_MESSAGE_TYPE_METHOD_RETURN)
    {
        int given = -1;
        if (! dbus_message_get_args (&message, nullptr, DBUS_TYPE_UNIX_FD, &given, DBUS_TYPE_INVALID))
            return;
        if (dbus_message_get_reply_serial (&message) != question)
        {
            close (given); // dropLock was called before this lock was granted
            return;
        }
        question = 0;
        lock = given;
        return;
    }

    dbus_bool_t goesToSleep = false;
    if (! dbus_message_is_signal (&message, manager, "PrepareForSleep")
        || ! dbus_message_get_args (&message, nullptr, DBUS_TYPE_BOOLEAN, &goesToSleep, DBUS_TYPE_INVALID))
        return;
    if (goesToSleep)
    {
        tell (false);
        dropLock();
    }
    else
    {
        dropLock();
        askForLock();
        tell (true);
    }
}

} // namespace platform
