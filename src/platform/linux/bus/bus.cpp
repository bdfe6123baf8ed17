#include "platform/linux/bus/bus.h"

#include <algorithm>
#include <cstdlib>

namespace platform
{

// Makes the library thread-safe, because two threads may begin to use it at the same time. It doesn't do this
// by itself.
static void prepareLibrary()
{
    [[maybe_unused]] static const auto isReady = dbus_threads_init_default();
}

void BusDeleter::operator() (DBusConnection* connection) const
{
    dbus_connection_close (connection);
    dbus_connection_unref (connection);
}

void BusDeleter::operator() (DBusMessage* message) const
{
    dbus_message_unref (message);
}

Bus::Bus (const std::string& address)
{
    if (address.empty())
        return;
    prepareLibrary();
    connection.reset (dbus_connection_open_private (address.c_str(), nullptr));
    send (makeBusCall (DBUS_SERVICE_DBUS, DBUS_PATH_DBUS, DBUS_INTERFACE_DBUS, "Hello"));
}

Bus Bus::ofSession()
{
    if (const auto* address = std::getenv ("DBUS_SESSION_BUS_ADDRESS"))
        return Bus (address);
    const auto* folder = std::getenv ("XDG_RUNTIME_DIR");
    return Bus (folder == nullptr ? "" : "unix:path=" + std::string (folder) + "/bus");
}

Bus Bus::ofSystem()
{
    const auto* address = std::getenv ("DBUS_SYSTEM_BUS_ADDRESS");
    return Bus (address == nullptr ? "unix:path=/var/run/dbus/system_bus_socket" : address);
}

int Bus::getSocket() const
{
    int socket = -1;
    return connection != nullptr && dbus_connection_get_is_connected (connection.get())
                   && dbus_connection_get_unix_fd (connection.get(), &socket)
               ? socket
               : -1;
}

int Bus::getTimeout() const
{
    constexpr int soon = 20;
    return getSocket() >= 0 && dbus_connection_has_messages_to_send (connection.get()) ? soon : -1;
}

unsigned Bus::send (const BusMessage& message) const
{
    dbus_uint32_t number = 0;
    if (connection != nullptr)
        dbus_connection_send (connection.get(), message.get(), &number);
    return number;
}

void Bus::hear (const char* rule) const
{
    send (makeBusCall (DBUS_SERVICE_DBUS, DBUS_PATH_DBUS, DBUS_INTERFACE_DBUS, "AddMatch", { rule }));
}

void Bus::work (const Handle& handle) const
{
    if (connection == nullptr)
        return;
    // After messages were handled, the loop runs once more, to send the replies. This may also read new
    // messages. They must be handled here, because poll() doesn't report what has been read already.
    for (bool isAny = true; isAny;)
    {
        isAny = false;
        dbus_connection_read_write (connection.get(), 0);
        while (const auto message = BusMessage (dbus_connection_pop_message (connection.get())))
        {
            handle (*message);
            isAny = true;
        }
    }
}

void Bus::workUntil (const std::function<bool()>& condition, std::chrono::milliseconds longest,
                     const Handle& handle) const
{
    using Clock = std::chrono::steady_clock;
    for (const auto limit = Clock::now() + longest; getSocket() >= 0 && ! condition() && Clock::now() < limit;
         work (handle))
    {
        const auto left = std::chrono::ceil<std::chrono::milliseconds> (limit - Clock::now());
        dbus_connection_read_write (connection.get(), std::max (0, static_cast<int> (left.count())));
    }
}

BusMessage makeBusCall (const char* receiver, const char* path, const char* interface, const char* member,
                        std::initializer_list<const char*> arguments)
{
    prepareLibrary();
    BusMessage call (dbus_message_new_method_call (receiver, path, interface, member));
    for (const auto* text : arguments)
        dbus_message_append_args (call.get(), DBUS_TYPE_STRING, &text, DBUS_TYPE_INVALID);
    return call;
}

} // namespace platform
