#include "qtmnp/wire/PacketStream.h"

#include "qtmnp/wire/Heartbeat.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <thread>

using namespace std::chrono_literals;
using Steady = std::chrono::steady_clock;

int PacketStream::send (uint8_t type, qtmnp::Bytes first, qtmnp::Bytes second)
{
    qtmnp::PacketBuffer packet;
    const auto size = qtmnp::writePacket (packet, type, first, second);

    const std::lock_guard hold (sendLock);
    if (sendError == 0)
        sendError = sendWhole (packet.data(), size);
    return sendError;
}

// The socket's own time-out of a second counts from each call; without the deadline a slow peer could hold
// a packet up for longer.
int PacketStream::sendWhole (const uint8_t* bytes, size_t size) const
{
    const auto deadline = Steady::now() + 900ms;
    for (;;)
    {
        const auto count = ::send (socket.descriptor(), bytes, size, 0);
        if (count == static_cast<ssize_t> (size))
            return 0;
        if (count < 0 && ! platform::isReceiveTimeout (errno))
            return errno;
        if (count > 0)
        {
            bytes += count;
            size -= static_cast<size_t> (count);
        }
        if (Steady::now() >= deadline)
            return ETIMEDOUT;
    }
}

void PacketStream::closeWith (uint8_t type, qtmnp::Bytes payload)
{
    std::unique_lock hold (sendLock, std::try_to_lock);
    for (int i = 0; i < 50 && ! hold.owns_lock(); ++i)
    {
        std::this_thread::sleep_for (1ms);
        hold.try_lock();
    }

    if (hold.owns_lock() && sendError == 0)
    {
        qtmnp::PacketBuffer packet;
        const auto size = qtmnp::writePacket (packet, type, payload);
        ::send (socket.descriptor(), packet.data(), size, MSG_DONTWAIT);
        sendError = EPIPE;
        hold.unlock();

        // A connection that is closed with unread data is reset, and the peer may lose the last packet.
        std::this_thread::sleep_for (3ms);
        for (int i = 0;
             i < 1000 && ::recv (socket.descriptor(), packet.data(), packet.size(), MSG_DONTWAIT) > 0; ++i)
            ;
    }
    close();
}

PacketStream::Received PacketStream::receive (qtmnp::Packet& packet, double (*clock)())
{
    auto lastByte = clock();
    for (;;)
    {
        packet = qtmnp::readPacket ({ buffer.data() + begin, end - begin });
        if (packet.state == qtmnp::PacketState::wrongMark)
            return Received::wrongMark;
        if (packet.state == qtmnp::PacketState::wrongLength)
            return Received::wrongLength;
        if (packet.state == qtmnp::PacketState::complete)
        {
            begin += qtmnp::headerSize + packet.payload.size();
            return Received::packet;
        }

        std::memmove (buffer.data(), buffer.data() + begin, end - begin);
        end -= begin;
        begin = 0;
        const auto count = ::recv (socket.descriptor(), buffer.data() + end, buffer.size() - end, 0);
        if (count > 0)
        {
            end += static_cast<size_t> (count);
            lastByte = clock();
        }
        else if (count == 0)
            return Received::closed;
        else if (! platform::isReceiveTimeout (errno))
            return Received::failed;
        else if (end == 0)
            return Received::nothing;
        else if (clock() - lastByte > Heartbeat::longestSilence)
            return Received::stalled;
    }
}

qtmnp::Bytes PacketStream::wrongHeader() const
{
    return { buffer.data() + begin, std::min (qtmnp::headerSize, end - begin) };
}
