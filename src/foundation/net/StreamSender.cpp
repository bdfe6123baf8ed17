#include "foundation/net/StreamSender.h"

#include <cerrno>

namespace Tarv
{

StreamSender::StreamSender (const platform::Socket& connection, const BString& nameOfPeer,
                            SendQueue::Kind kind) :
    socket (connection),
    queue (*this, kind, nameOfPeer)
{
}

StreamSender::~StreamSender()
{
    queue.close();
}

int StreamSender::take (SendQueue::Bytes bytes, const BNetAddress*)
{
    const auto count = ::send (socket.descriptor(), bytes.data(), bytes.size(), MSG_DONTWAIT);
    if (count >= 0)
        return static_cast<int> (count);
    return platform::isReceiveTimeout (errno) ? 0 : -errno;
}

int StreamSender::descriptor() const
{
    return socket.descriptor();
}

bool StreamSender::failed (int reason)
{
    if (reason != EPIPE && reason != ECONNRESET)
    {
        error = reason;
        platform::closeSocket (socket);
    }
    return true;
}

} // namespace Tarv
