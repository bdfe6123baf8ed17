#pragma once

#include <chrono>
#include <dbus/dbus.h>
#include <functional>
#include <initializer_list>
#include <memory>
#include <string>

namespace platform
{

struct BusDeleter
{
    void operator() (DBusConnection* connection) const;
    void operator() (DBusMessage* message) const;
};

using BusMessage = std::unique_ptr<DBusMessage, BusDeleter>;

// A connection to D-Bus, by which programs of a desktop talk to each other. For one thread, which never waits
// for the others: a bus answers in order, and whoever answers late or never holds up nothing.
class Bus
{
public:
    // Unconnected where there is no bus.
    static Bus ofSession();
    static Bus ofSystem();

    Bus() = default;

    // To be watched for what comes; -1 without a connection.
    int getSocket() const;

    // After so many milliseconds work() is due though nothing came; -1: never.
    int getPatience() const;

    // Returns the number by which a reply refers to the message.
    unsigned send (const BusMessage& message) const;

    // Signals that match the rule come from now on.
    void hear (const char* rule) const;

    using Handle = std::function<void (DBusMessage&)>;

    // Sends and receives what is possible now, and hands over what came.
    void work (const Handle& handle) const;

    // Works until the condition holds, but no longer than this.
    void workUntil (const std::function<bool()>& condition, std::chrono::milliseconds longest,
                    const Handle& handle) const;

private:
    explicit Bus (const std::string& address);

    std::unique_ptr<DBusConnection, BusDeleter> connection;
};

BusMessage makeBusCall (const char* receiver, const char* path, const char* interface, const char* member,
                        std::initializer_list<const char*> arguments = {});

} // namespace platform
