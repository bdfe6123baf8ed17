#pragma once

#include "foundation/net/StreamSender.h"
#include "platform/steady_repeats.h"
#include "qtmnp/wire/PacketCodec.h"

#include <array>

// Carries packets over one TCP connection. Any thread may send; one thread receives.
class PacketStream : private Tarv::StreamSender
{
public:
    explicit PacketStream (const platform::Socket& connection);

    // The name that the log gives the peer.
    void setPeerName (const Tarv::BString& name) { queue.setName (name); }

    // Every packet goes out whole, now or as soon as the peer takes it. False when it can't, and when too
    // much waits already. A peer that takes nothing for a second is given up; its connection is closed.
    bool send (uint8_t type, qtmnp::Bytes first = {}, qtmnp::Bytes second = {});

    // As many packets as the bytes take, each with the header in front. No other packet gets between them,
    // and they go out together or not at all.
    bool sendRun (uint8_t type, qtmnp::Bytes header, qtmnp::Bytes bytes);

    using StreamSender::getError;
    using StreamSender::socket;

    // Sends one last packet if that needs next to no waiting, and closes the connection.
    void closeWith (uint8_t type, qtmnp::Bytes payload);

    // Ends at once what waits in here on other threads.
    void close() const { platform::closeSocket (socket); }

    bool isOpen() const { return socket.isOpen(); }

    enum class Received
    {
        packet,
        nothing, // that is whole, within half a second
        closed,
        failed, // errno tells why.
        wrongMark,
        wrongLength
    };

    // The payload is valid until the next call. What has come of a packet waits for the rest of it.
    Received receive (qtmnp::Packet& packet);

    // The header that broke the rules, after wrongMark and wrongLength.
    qtmnp::Bytes wrongHeader() const;

private:
    std::array<uint8_t, 16 * qtmnp::maxPacket> buffer;
    size_t begin = 0, end = 0; // What was received and not taken yet.
    platform::SteadyRepeats repeats;
    int timeout = 0; // of the socket, in milliseconds
};
