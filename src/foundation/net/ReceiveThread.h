#pragma once

#include "foundation/BString.h"
#include "platform/sockets.h"

#include <atomic>
#include <functional>
#include <memory>
#include <thread>

namespace Tarv
{

// One life of a socket's receive thread. It keeps what it works with, so nobody needs to wait for it.
class ReceiveThread
{
public:
    using Body = std::function<void (ReceiveThread&)>;

    // Null when the system has no thread left.
    static std::shared_ptr<ReceiveThread> start (const BString& name, Body body);

    bool isCurrent() const { return id.load() == std::this_thread::get_id(); }

    // The one it receives from. Only the thread itself touches it: while a listener runs there, a call from
    // the listener may take it away to free the port.
    platform::Socket socket;

    // For streams, and touched by the thread alone too: the last peer was lost before it said anything, so
    // the next attempt has to wait.
    bool isPauseDue = false;

private:
    std::atomic<std::thread::id> id{};
};

} // namespace Tarv
