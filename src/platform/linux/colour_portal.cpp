#include "platform/linux/colour_portal.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <dbus/dbus.h>
#include <juce_events/juce_events.h>
#include <string>
#include <utility>

namespace platform
{

namespace
{

constexpr auto portal = "org.freedesktop.portal.Desktop";
constexpr auto portalPath = "/org/freedesktop/portal/desktop";
constexpr auto settings = "org.freedesktop.portal.Settings";
constexpr auto appearance = "org.freedesktop.appearance";
constexpr auto colourScheme = "color-scheme";

struct Unref
{
    void operator() (DBusMessage* message) const { dbus_message_unref (message); }
};

using Message = std::unique_ptr<DBusMessage, Unref>;

Message makeCall (const char* receiver, const char* path, const char* interface, const char* member)
{
    return Message (dbus_message_new_method_call (receiver, path, interface, member));
}

std::string addressOfSessionBus()
{
    if (const auto* address = std::getenv ("DBUS_SESSION_BUS_ADDRESS"))
        return address;
    const auto* folder = std::getenv ("XDG_RUNTIME_DIR");
    return folder == nullptr ? "" : "unix:path=" + std::string (folder) + "/bus";
}

// The number stands in one variant or in two.
ColourPortal::Choice readChoice (DBusMessageIter value)
{
    while (dbus_message_iter_get_arg_type (&value) == DBUS_TYPE_VARIANT)
    {
        DBusMessageIter inside;
        dbus_message_iter_recurse (&value, &inside);
        value = inside;
    }
    if (dbus_message_iter_get_arg_type (&value) != DBUS_TYPE_UINT32)
        return ColourPortal::Choice::unknown;

    uint32_t number = 0;
    dbus_message_iter_get_basic (&value, &number);
    return number == 1   ? ColourPortal::Choice::dark
           : number == 2 ? ColourPortal::Choice::light
                         : ColourPortal::Choice::unknown;
}

} // namespace

void ColourPortal::Close::operator() (DBusConnection* open) const
{
    dbus_connection_close (open);
    dbus_connection_unref (open);
}

ColourPortal::ColourPortal (std::chrono::milliseconds longestWait, std::function<void()> onChange) :
    changed (std::move (onChange))
{
    const auto address = addressOfSessionBus();
    if (address.empty())
        return;
    connection.reset (dbus_connection_open_private (address.c_str(), nullptr));
    if (connection == nullptr)
        return;

    // All at once: the bus answers in order, and whoever answers late or never holds up nothing.
    const auto hello = makeCall (DBUS_SERVICE_DBUS, DBUS_PATH_DBUS, DBUS_INTERFACE_DBUS, "Hello");
    dbus_connection_send (connection.get(), hello.get(), nullptr);

    const auto rule = std::string ("type='signal',sender='") + portal + "',interface='" + settings
                      + "',member='SettingChanged',arg0='" + appearance + "'";
    const auto* ruleText = rule.c_str();
    const auto match = makeCall (DBUS_SERVICE_DBUS, DBUS_PATH_DBUS, DBUS_INTERFACE_DBUS, "AddMatch");
    dbus_message_append_args (match.get(), DBUS_TYPE_STRING, &ruleText, DBUS_TYPE_INVALID);
    dbus_connection_send (connection.get(), match.get(), nullptr);

    const auto read = makeCall (portal, portalPath, settings, "Read");
    dbus_message_append_args (read.get(), DBUS_TYPE_STRING, &appearance, DBUS_TYPE_STRING, &colourScheme,
                              DBUS_TYPE_INVALID);
    dbus_connection_send (connection.get(), read.get(), &question);

    using Clock = std::chrono::steady_clock;
    const auto limit = Clock::now() + longestWait;
    while (question != 0 && dbus_connection_get_is_connected (connection.get()) && Clock::now() < limit)
    {
        const auto left = std::chrono::ceil<std::chrono::milliseconds> (limit - Clock::now());
        dbus_connection_read_write (connection.get(), std::max (0, static_cast<int> (left.count())));
        handleEvents();
    }

    if (dbus_connection_get_unix_fd (connection.get(), &socket))
        juce::LinuxEventLoop::registerFdCallback (socket,
                                                  [this] (int)
                                                  {
                                                      dbus_connection_read_write (connection.get(), 0);
                                                      handleEvents();
                                                  });
}

ColourPortal::~ColourPortal()
{
    stopWatching();
}

void ColourPortal::stopWatching()
{
    if (const int watched = std::exchange (socket, -1); watched >= 0)
        juce::LinuxEventLoop::unregisterFdCallback (watched);
}

void ColourPortal::handleEvents()
{
    while (const auto message = Message (dbus_connection_pop_message (connection.get())))
        handleMessage (message.get());
    if (! dbus_connection_get_is_connected (connection.get()))
        stopWatching(); // It would report for ever that the other end has gone.
}

void ColourPortal::handleMessage (DBusMessage* message)
{
    DBusMessageIter argument;
    dbus_message_iter_init (message, &argument);

    auto told = Choice::unknown;
    if (question != 0 && dbus_message_get_reply_serial (message) == question)
    {
        question = 0;
        if (dbus_message_get_type (message) == DBUS_MESSAGE_TYPE_METHOD_RETURN)
            told = readChoice (argument);
    }
    else if (dbus_message_is_signal (message, settings, "SettingChanged"))
    {
        const char *group = nullptr, *key = nullptr;
        if (! dbus_message_get_args (message, nullptr, DBUS_TYPE_STRING, &group, DBUS_TYPE_STRING, &key,
                                     DBUS_TYPE_INVALID)
            || std::strcmp (group, appearance) != 0 || std::strcmp (key, colourScheme) != 0)
            return;
        dbus_message_iter_next (&argument);
        dbus_message_iter_next (&argument);
        told = readChoice (argument);
    }
    else
        return;

    if (std::exchange (choice, told) != told && socket >= 0)
        changed();
}

} // namespace platform
