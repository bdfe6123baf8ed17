#pragma once

#include "foundation/BString.h"
#include "foundation/SendQueue.h"
#include "foundation/net/BNetAddress.h"

#include <cstdint>
#include <memory>

namespace Tarv
{

// A TCP connection with a receive thread of its own, which connects, receives and tells one listener of
// each step. Any thread may use it at any time, also from inside a call of the listener, where it may even
// be deleted. Only a BTCPClientStream can connect.
//
//     connect:       connecting (0), threadStarted, threadConnecting, connected (1), threadConnected
//     no connection: ..., connectFailed (1, code), closedWithError (code), threadEnded
//     peer leaves:   closedWithError (4), threadEnded
class BTCPStream
{
public:
    enum Result
    {
        ok = 0,
        ioError = 1,
        noSocket = 2,
        alreadyConnected = 3,
        notConnected = 4,
        invalidAddress = 5,
        noData = 6,
        connectionRefused = 7,
        hostUnreachable = 8
    };

    static const char* errorText (int code);

    // `onThread` is 0 for the notice that connect itself gives, and 1 for those of the receive thread.
    class Listener
    {
    public:
        virtual ~Listener() = default;

        virtual void connecting (BTCPStream*, int /*onThread*/) {}

        virtual void connected (BTCPStream*, int /*onThread*/) {}

        // closedWithError follows with the same code.
        virtual void connectFailed (BTCPStream*, int /*onThread*/, int /*code*/) {}

        // Each accepted connect ends with one of these two: with the first when somebody closed the stream,
        // on that thread; with the second when the attempt failed or the connection broke, on the receive
        // thread. The listener may connect again at once. An attempt that another connect replaces ends
        // without.
        virtual void closed (BTCPStream*) {}

        virtual void closedWithError (BTCPStream*, int /*code*/) {}

        // On the receive thread, like all that follow. The data is valid during the call.
        virtual void dataReceived (BTCPStream*, const uint8_t* data, int length) = 0;

        virtual void receiveTimeout (BTCPStream*) {}

        virtual void threadConnecting (BTCPStream*) {}

        virtual void threadConnected (BTCPStream*) {}

        virtual void threadStarted (BTCPStream*) {}

        virtual void threadEnded (BTCPStream*) {}
    };

    // The receive thread is named after the stream.
    explicit BTCPStream (const BString& name);
    virtual ~BTCPStream(); // closes and waits

    BTCPStream (const BTCPStream&) = delete;
    BTCPStream& operator= (const BTCPStream&) = delete;

    void setName (const BString&);
    void setListener (Listener*);

    // These apply to an open connection at once and to all later ones.
    void setNoDelay (bool);

    // For the next connect: to an IPv6 address instead of an IPv4 one. Addresses of the other kind are
    // invalid.
    void setIPv6 (bool);

    // A peer that takes nothing for so long ends the connection; 0: never.
    void setLongestStall (int milliseconds);

    // A peer that vanished ends the connection after the limit at the latest.
    void setKeepAlive (int idleSeconds, int intervalSeconds, int probes, int limitMilliseconds);

    // Returns at once. 0: accepted, the outcome comes through the listener. 3: connected to that address
    // already. 4: closed meanwhile. 7: this stream can't connect. Another connection or attempt ends first.
    int connect (const BNetAddress&);

    bool isConnecting() const; // from connect on until the outcome is known
    bool isConnected() const;
    bool isSound() const; // connected, and the system knows of no error

    // With `wait` the receive thread has ended on return, however long the listener takes. The receive thread
    // doesn't wait for itself.
    void close (bool wait);

    // All bytes in one piece, also when several threads send. Never waits: what the peer doesn't take at once
    // goes out later. 0: accepted. 1: refused whole, because too much waits already. 4: there is no
    // connection, or it broke; the listener hears of that from the receive thread.
    int send (const uint8_t* data, int length);

    // Before an orderly close: drops the messages that still wait, but for those that are to be kept, and
    // gives these some time. Otherwise close drops them all.
    using Filter = bool (*) (const SendQueue::Message&);
    void finishSending (Filter isKept, int milliseconds);

protected:
    BTCPStream (const BString& name, bool canConnect);

    // The last step of the receive thread.
    virtual void onReceiveThreadEnd() {}

private:
    class Impl;
    const std::shared_ptr<Impl> impl; // Shared with the receive thread, which may outlive this object.
};

class BTCPClientStream : public BTCPStream
{
public:
    explicit BTCPClientStream (const BString& name) : BTCPStream (name, true) {}

    ~BTCPClientStream() override { close (true); }
};

} // namespace Tarv
