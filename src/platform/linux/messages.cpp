#include "platform/messages.h"

#include "platform/linux/device_watcher.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <vector>

namespace platform
{

namespace
{
struct MessageQueue
{
    std::mutex lock;
    std::condition_variable posted;
    std::deque<WindowMessage> messages;
    std::vector<MessageWindow> windows;
    uintptr_t lastWindow = 0;

    bool isOpen (MessageWindow window) const
    {
        return std::find (windows.begin(), windows.end(), window) != windows.end();
    }
};

// Lives as long as the process: threads of the layer post until its end.
MessageQueue& queue()
{
    static auto& theQueue = *new MessageQueue;
    return theQueue;
}
} // namespace

MessageWindow openMessageWindow()
{
    watchSerialPorts();

    auto& all = queue();
    const std::lock_guard hold (all.lock);
    const auto window = reinterpret_cast<MessageWindow> (++all.lastWindow);
    all.windows.push_back (window);
    return window;
}

void closeMessageWindow (MessageWindow window)
{
    if (window == nullptr)
        return;

    auto& all = queue();
    const std::lock_guard hold (all.lock);
    std::erase (all.windows, window);
    std::erase_if (all.messages, [&] (const auto& message) { return message.window == window; });
}

bool nextWindowMessage (WindowMessage& message, int milliseconds)
{
    auto& all = queue();
    std::unique_lock hold (all.lock);
    if (! all.posted.wait_for (hold, std::chrono::milliseconds (milliseconds),
                               [&] { return ! all.messages.empty(); }))
        return false;

    message = all.messages.front();
    all.messages.pop_front();
    return true;
}

void postToAllWindows (uint32_t message, uintptr_t detail, intptr_t extra)
{
    auto& all = queue();
    const std::lock_guard hold (all.lock);
    for (const auto window : all.windows)
        all.messages.push_back ({ window, message, detail, extra });
    all.posted.notify_one();
}

bool postMessage (MessageWindow window, uint32_t message, uintptr_t detail, intptr_t extra)
{
    auto& all = queue();
    const std::lock_guard hold (all.lock);
    if (window != nullptr && ! all.isOpen (window))
        return false;

    all.messages.push_back ({ window, message, detail, extra });
    all.posted.notify_one();
    return true;
}

} // namespace platform
