#pragma once

#include "foundation/SendQueue.h"
#include "platform/sockets.h"

#include <atomic>

namespace Tarv
{

// The sending side of one TCP connection. When it breaks or stalls, the thread that receives from the socket
// reads its end, and finds the reason here.
class StreamSender : private SendQueue::Line
{
public:
    StreamSender (const platform::Socket&, const BString& nameOfPeer,
                  SendQueue::Kind = SendQueue::Kind::stream);
    ~StreamSender() override;

    // Why nothing goes out any more; 0 while all is well. A peer that has left is no reason: what it said
    // last may wait to be read.
    int getError() const { return error.load(); }

    const platform::Socket socket;
    SendQueue queue;

private:
    int take (SendQueue::Bytes, const BNetAddress*) override;
    int descriptor() const override;
    bool failed (int reason) override;

    std::atomic<int> error{ 0 };
};

} // namespace Tarv
