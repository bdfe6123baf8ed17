#include "platform/linux/juce/colour_portal.h"

#include <cstdint>
#include <cstring>
#include <juce_events/juce_events.h>
#include <utility>

namespace platform
{

namespace
{

constexpr auto settings = "org.freedesktop.portal.Settings";
constexpr auto appearance = "org.freedesktop.appearance";
constexpr auto colourScheme = "color-scheme";

// The number may be inside one variant, or inside two nested ones.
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

ColourPortal::ColourPortal (std::chrono::milliseconds longestWait, std::function<void()> onChange) :
    changed (std::move (onChange))
{
    bus.hear (
        "type='signal',sender='org.freedesktop.portal.Desktop',interface='org.freedesktop.portal.Settings',"
        "member='SettingChanged',arg0='org.freedesktop.appearance'");
    question = bus.send (makeBusCall ("org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
                                      settings, "Read", { appearance, colourScheme }));
    bus.workUntil ([this] { return question == 0; }, longestWait,
                   [this] (DBusMessage& message) { handleMessage (message); });

    socket = bus.getSocket();
    if (socket >= 0)
        juce::LinuxEventLoop::registerFdCallback (socket, [this] (int) { handleEvents(); });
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
    bus.work ([this] (DBusMessage& message) { handleMessage (message); });
    if (bus.getSocket() < 0)
        stopWatching(); // otherwise the socket would report its end for ever
}

void ColourPortal::handleMessage (DBusMessage& message)
{
    DBusMessageIter argument;
    dbus_message_iter_init (&message, &argument);

    auto told = Choice::unknown;
    if (question != 0 && dbus_message_get_reply_serial (&message) == question)
    {
        question = 0;
        if (dbus_message_get_type (&message) == DBUS_MESSAGE_TYPE_METHOD_RETURN)
            told = readChoice (argument);
    }
    else if (dbus_message_is_signal (&message, settings, "SettingChanged"))
    {
        const char *group = nullptr, *key = nullptr;
        if (! dbus_message_get_args (&message, nullptr, DBUS_TYPE_STRING, &group, DBUS_TYPE_STRING, &key,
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
