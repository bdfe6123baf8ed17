#pragma once

#include "foundation/BString.h"
#include "foundation/net/BNetAddress.h"

#include <cstdint>
#include <memory>

namespace Tarv
{

// A UDP socket with a receive thread of its own, which hands every datagram to one listener. Any thread may
// use it at any time, also from inside a call of the listener, where it may even be deleted.
class BSocketUDP
{
public:
    // What open and send return.
    enum Result
    {
        ok = 0,
        ioError = 1,
        noSocket = 2,
        alreadyBound = 3,
        notBound = 4,
        invalidAddress = 5,
        multicastError = 6
    };

    static const char* errorText (int code);

    class Listener
    {
    public:
        virtual ~Listener() = default;

        // On the thread that closes: every call of close ends with one of these. An error means that the
        // receive thread gave up and closed the socket.
        virtual void socketClosed (BSocketUDP*) {}

        virtual void socketError (BSocketUDP*, int /*code*/) {}

        // On the receive thread. The data is valid during the call.
        virtual void dataReceived (BSocketUDP*, const uint8_t* data, int length, const BNetAddress& from) = 0;

        virtual void receiveTimeout (BSocketUDP*) {}

        virtual void receiveStarted (BSocketUDP*) {}

        virtual void receiveEnded (BSocketUDP*) {}
    };

    // The receive thread is named after the socket.
    explicit BSocketUDP (const BString& name);
    ~BSocketUDP(); // closes and waits, with the notice

    BSocketUDP (const BSocketUDP&) = delete;
    BSocketUDP& operator= (const BSocketUDP&) = delete;

    // For the next open.
    void setName (const BString&);
    void setListener (Listener*);

    // The address and family of the next open; port 0 leaves the choice to the system. An open socket keeps
    // its binding. One that isn't is closed first, with its notice, when the family changes.
    void setLocalAddress (const BNetAddress&);

    // An IPv6 socket that reaches IPv4 peers too. They come and go as plain IPv4 addresses. Where the system
    // has no IPv6, the socket for all addresses opens as an IPv4 one. Counts from the next open on.
    void setDualStack (bool);

    // These apply to an open socket at once. Every open sets the receive time-out back to 500 ms.
    void setBroadcast (bool);
    void setReuseAddress (bool); // Nothing calls this yet.
    void setReceiveTimeout (int milliseconds);
    void setReceiveBufferSize (int bytes);

    bool isOpen() const;

    // Binds to the local address and starts to receive. Waits for the receive thread of the last time.
    int open();

    // With `wait` the receive thread has ended and the port is free on return, however long the listener takes.
    // The receive thread doesn't wait for itself.
    void close (bool wait);

    // Sends one datagram, whole or not at all. Never waits: what the system doesn't take at once goes out
    // later, up to 2 MiB. The socket stays open whatever happens.
    int send (const BNetAddress& to, const uint8_t* data, int length);

    // The address that it is bound to, with the port that the system chose; port 0 when it is closed.
    BNetAddress getLocalAddress() const;

private:
    class Impl;
    const std::shared_ptr<Impl> impl; // Shared with the receive thread, which may outlive this object.
};

} // namespace Tarv
