#include "foundation/system/TMessageWindowThread.h"

#include "foundation/BThread.h"
#include "foundation/ListenerList.h"

#include <map>
#include <memory>
#include <mutex>

namespace Tarv
{

namespace
{
struct Windows
{
    std::mutex lock;
    std::map<platform::MessageWindow, std::shared_ptr<ListenerRecord>> listeners;

    // The thread lets go of itself here, under the lock and with no window left. So the next window
    // either keeps it or starts another one, and there are never two that read messages.
    bool hasThread = false;
};

// Lives as long as the process: the thread may outlive the last window for a moment.
Windows& windows()
{
    static auto& all = *new Windows;
    return all;
}

void dispatch (const platform::WindowMessage& message)
{
    std::shared_ptr<ListenerRecord> record;
    {
        const std::lock_guard hold (windows().lock);
        const auto found = windows().listeners.find (message.window);
        if (found == windows().listeners.end())
            return;
        record = found->second;
    }

    const ListenerRecord::Call call (*record);
    if (! call.isAllowed())
        return;

    auto& listener = *static_cast<TWndMessageListener*> (record->listener);
    constexpr auto ready = TMessageWindowThread::readyMessage;
    int32_t handled = 0;
    if (message.message == ready && message.extra == intptr_t{ ready })
        listener.onWindowReady (message.window);
    else
        listener.onWindowMessage (message.window, message.message, message.detail, message.extra, handled);
}
} // namespace

TWndMessageListener::~TWndMessageListener() = default;

void TWndMessageListener::onWindowReady (platform::MessageWindow) {}

platform::MessageWindow TMessageWindowThread::createWindow (TWndMessageListener* listener, const BString&)
{
    const auto window = platform::openMessageWindow();
    auto& all = windows();
    {
        const std::lock_guard hold (all.lock);
        all.hasThread = all.hasThread || runDetached ("Window Message Thread", run);
        if (! all.hasThread)
        {
            platform::closeMessageWindow (window);
            return nullptr;
        }
        all.listeners.emplace (window, std::make_shared<ListenerRecord> (listener));
    }
    platform::postMessage (window, readyMessage, 0, readyMessage);
    return window;
}

void TMessageWindowThread::destroyWindow (platform::MessageWindow window)
{
    auto& all = windows();
    std::shared_ptr<ListenerRecord> leaving;
    {
        const std::lock_guard hold (all.lock);
        const auto found = all.listeners.find (window);
        if (found == all.listeners.end())
            return;
        leaving = std::move (found->second);
        all.listeners.erase (found);
        if (all.listeners.empty())
            platform::postMessage (nullptr, platform::firstFreeMessage, 0, 0); // The thread is to see it.
    }
    platform::closeMessageWindow (window);
    leaving->remove();
    leaving->waitForCalls ("TWndMessageListener");
}

void TMessageWindowThread::run()
{
    auto& all = windows();
    for (;;)
    {
        {
            const std::lock_guard hold (all.lock);
            if (all.listeners.empty())
            {
                all.hasThread = false;
                return;
            }
        }

        platform::WindowMessage message;
        if (platform::nextWindowMessage (message, 60000))
            dispatch (message);
    }
}

} // namespace Tarv
