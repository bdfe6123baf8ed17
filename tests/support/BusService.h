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

// A D-Bus message bus for the test, with one service, whose replies come from the test. While this object
// lives, the test and the programs that it starts use this bus instead of the real one.
class BusService
{
public:
    // Returns the reply, or null if there is none yet. Called on a thread of the service.
    using Answer = std::function<DBusMessage*(DBusMessage* question)>;

    // `addressVariable` tells programs where the bus is: DBUS_SYSTEM_BUS_ADDRESS or DBUS_SESSION_BUS_ADDRESS.
    BusService (const char* addressVariable, const char* name, Answer answer);
    ~BusService();

    BusService (const BusService&) = delete;
    BusService& operator= (const BusService&) = delete;

    // Thread-safe. The service owns the message afterwards.
    void send (DBusMessage* message);

private:
    void run();

    const std::string variable, valueBefore;
    const Answer answer;
    std::unique_ptr<LaunchedProgram> daemon;
    DBusConnection* connection = nullptr;
    std::atomic<bool> isEnding{ false };
    std::thread thread;
};

// Plays the part of the system service that sends the computer to sleep.
class LoginService
{
public:
    LoginService();
    ~LoginService();

    // Whether a program holds a lock that delays sleep.
    bool isLocked();

    // Announces sleep, then waits until no program holds a lock any more. Returns false if one is held for
    // longer than the 5 s that the system allows.
    bool fallAsleep();
    void wakeUp();

    // Only sends the announcement, so that a test can send any sequence of them.
    void tell (bool goesToSleep);

private:
    DBusMessage* answer (DBusMessage* question);

    std::atomic<int> lock{ -1 }; // the read end of a pipe, whose write end the program has
    BusService service;
};

} // namespace support
