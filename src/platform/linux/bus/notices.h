#pragma once

#include "platform/linux/bus/bus.h"

#include <functional>
#include <string>
#include <vector>

namespace platform
{

// Notices that the desktop shows for a while and then keeps in its list, with the program's name and icon.
// For one thread. The destructor withdraws them all.
class Notices
{
public:
    // `onPress` is called when the user has pressed a notice.
    explicit Notices (std::function<void()> onPress);
    ~Notices();

    Notices (const Notices&) = delete;
    Notices& operator= (const Notices&) = delete;

    // `title` and `text` are plain text. A notice with the same text is replaced by the new one.
    void show (const std::string& title, const std::string& text, const std::string& subject);

    // Withdraws all notices about this subject.
    void withdraw (const std::string& subject);

    // See Bus.
    int getSocket() const { return bus.getSocket(); }

    int getTimeout() const { return bus.getTimeout(); }

    void handleEvents();

private:
    struct Shown
    {
        std::string text, subject;
        unsigned question; // number of the call while its reply is awaited; the reply contains `number`
        uint32_t number = 0;
        bool isWithdrawn = false;
    };

    void handle (DBusMessage& message);
    bool withdraw (Shown& notice) const; // returns false while the notice's number isn't known yet
    void close (uint32_t number) const;

    const std::function<void()> report;
    const Bus bus = Bus::ofSession();
    std::vector<Shown> all;
};

} // namespace platform
