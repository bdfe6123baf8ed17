#include "platform/messages.h"

#include "platform/linux/device_watcher.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <string>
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
    std::vector<HWND> windows;
    uintptr_t lastWindow = 0;

    // Numbers from here on belong to registered names, in the order of their registration.
    static constexpr UINT firstRegistered = 0xC000;
    std::vector<std::u16string> names;

    bool isOpen (HWND window) const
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

HWND openMessageWindow()
{
    watchSerialPorts();

    auto& all = queue();
    const std::lock_guard hold (all.lock);
    const auto window = reinterpret_cast<HWND> (++all.lastWindow);
    all.windows.push_back (window);
    return window;
}

void closeMessageWindow (HWND window)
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

void postToAllWindows (UINT message, WPARAM wParam, LPARAM lParam)
{
    auto& all = queue();
    const std::lock_guard hold (all.lock);
    for (const auto window : all.windows)
        all.messages.push_back ({ window, message, wParam, lParam });
    all.posted.notify_one();
}

} // namespace platform

bool PostMessageW (HWND window, UINT message, WPARAM wParam, LPARAM lParam)
{
    auto& all = platform::queue();
    const std::lock_guard hold (all.lock);
    if (window != nullptr && ! all.isOpen (window))
        return false;

    all.messages.push_back ({ window, message, wParam, lParam });
    all.posted.notify_one();
    return true;
}

UINT RegisterWindowMessageW (const char16_t* name)
{
    auto& all = platform::queue();
    const std::lock_guard hold (all.lock);
    const auto known = std::find (all.names.begin(), all.names.end(), name);
    const auto place = static_cast<UINT> (known - all.names.begin());
    if (known == all.names.end())
        all.names.emplace_back (name);
    return all.firstRegistered + place;
}
