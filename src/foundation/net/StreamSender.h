#pragma once

#include "foundation/SendQueue.h"
#include "platform/sockets.h"

#include <atomic>

namespace Tarv
{

// The sending side of one TCP connection. When the connection breaks or stalls, the thread that receives from
// the socket reads the end of the stream, and finds the reason here.
class StreamSender : private SendQueue::Line
{
public:
    StreamSender (const platform::Socket&, const BString& nameOfPeer,
                  SendQueue::Kind = SendQueue::Kind::stream);
    ~StreamSender() override;

    // The error that ended sending; 0 if there is none. It doesn't count as an error that the peer has closed
    // the connection, because its last data may still have to be read.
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
