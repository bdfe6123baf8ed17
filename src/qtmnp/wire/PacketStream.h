#pragma once

#include "platform/sockets.h"
#include "qtmnp/wire/PacketCodec.h"

#include <array>
#include <mutex>

// Carries packets over one TCP connection. Any thread may send; one thread receives.
class PacketStream
{
public:
    explicit PacketStream (const platform::Socket& connection) : socket (connection) {}

    // Every packet goes out whole. 0, or the error number; a peer that takes nothing for a second is an error
    // too. After an error nothing more goes out, because the peer may have got half a packet.
    int send (uint8_t type, qtmnp::Bytes first = {}, qtmnp::Bytes second = {});

    // Sends one last packet if that needs no waiting, and closes the connection.
    void closeWith (uint8_t type, qtmnp::Bytes payload);

    // Ends at once what waits in here on other threads.
    void close() const { platform::closeSocket (socket); }

    bool isOpen() const { return socket.isOpen(); }

    enum class Received
    {
        packet,
        nothing, // within the time-out of the socket
        closed,
        failed,  // errno tells why.
        stalled, // The peer fell silent within a packet.
        wrongMark,
        wrongLength
    };

    // The payload is valid until the next call. Once a packet has begun, waits for the rest of it.
    Received receive (qtmnp::Packet& packet, double (*clock)());

    // The header that broke the rules, after wrongMark and wrongLength.
    qtmnp::Bytes wrongHeader() const;

    const platform::Socket socket;

private:
    int sendWhole (const uint8_t* bytes, size_t size) const;

    std::mutex sendLock; // Keeps packets apart; guards `sendError`.
    int sendError = 0;

    std::array<uint8_t, 16 * qtmnp::maxPacket> buffer;
    size_t begin = 0, end = 0; // What was received and not taken yet.
};
