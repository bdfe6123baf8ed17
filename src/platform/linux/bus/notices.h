#pragma once

#include "platform/linux/bus/bus.h"

#include <functional>
#include <string>
#include <vector>

namespace platform
{

// What the desktop shows for a while and then keeps in its list, in the program's name and with its icon. For
// one thread. With this object they all go.
class Notices
{
public:
    // The user has pressed one.
    explicit Notices (std::function<void()> onPress);
    ~Notices();

    Notices (const Notices&) = delete;
    Notices& operator= (const Notices&) = delete;

    // Both are plain text, whatever is in it. One with the same text gives way to the new one.
    void show (const std::string& title, const std::string& text, const std::string& subject);

    // All about this.
    void withdraw (const std::string& subject);

    // To be watched for events; see Bus.
    int getSocket() const { return bus.getSocket(); }

    int getPatience() const { return bus.getPatience(); }

    void handleEvents();

private:
    struct Shown
    {
        std::string text, subject;
        unsigned question; // The number of the call while its reply is awaited, which brings the next one.
        uint32_t number = 0;
        bool isWithdrawn = false;
    };

    void handle (DBusMessage& message);
    bool withdraw (Shown& notice) const; // False while its number is still on its way.
    void close (uint32_t number) const;

    const std::function<void()> report;
    const Bus bus = Bus::ofSession();
    std::vector<Shown> all;
};

} // namespace platform
