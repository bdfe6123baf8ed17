#pragma once

#include "support/JackServer.h"

#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <thread>

struct DBusConnection;
struct DBusMessage;

namespace support
{

// A message bus of the test's own with one service on it, which the test plays. Programs that start while
// this object lives find the bus, and so does the test.
class BusService
{
public:
    // What the service replies, on a thread of its own; null: nothing yet.
    using Answer = std::function<DBusMessage*(DBusMessage* question)>;

    // The variable tells programs where the bus is: DBUS_SYSTEM_BUS_ADDRESS or DBUS_SESSION_BUS_ADDRESS.
    BusService (const char* addressVariable, const char* name, Answer answer);
    ~BusService();

    BusService (const BusService&) = delete;
    BusService& operator= (const BusService&) = delete;

    // Any thread. The message is the service's afterwards.
    void send (DBusMessage* message);

private:
    void run();

    const std::string variable, valueBefore;
    const Answer answer;
    std::unique_ptr<JackTool> daemon;
    DBusConnection* connection = nullptr;
    std::atomic<bool> isEnding{ false };
    std::thread thread;
};

// The part of the system that sends the computer to sleep.
class LoginService
{
public:
    LoginService();
    ~LoginService();

    // Whether somebody wants the computer to wait for him before it sleeps.
    bool isLocked();

    // Says that the computer goes to sleep, and waits until nobody has a lock any more. False when somebody
    // keeps his for longer than the 5 s that the system allows.
    bool fallAsleep();
    void wakeUp();

    // Whatever else the service might say.
    void tell (bool goesToSleep);

private:
    DBusMessage* answer (DBusMessage* question);

    std::atomic<int> lock{ -1 }; // The other end of what the program has got.
    BusService service;
};

} // namespace support
