#pragma once

#include "foundation/BString.h"
#include "foundation/net/BNetAddress.h"
#include "platform/lock.h"

#include <chrono>
#include <cstdint>
#include <deque>
#include <span>
#include <vector>

namespace Tarv
{

// Sends to one line, a socket or a serial port, and never waits: what the line takes at once goes out on the
// sender's thread. The rest waits here for the thread "Output", which serves the lines of all queues. Any
// thread may send; messages go out whole and in their order.
class SendQueue
{
public:
    using Bytes = std::span<const uint8_t>;

    // Belongs to the owner of the queue and outlives it. Called under the lock that keeps the order of sends:
    // waits for nothing and calls nobody.
    class Line
    {
    public:
        virtual ~Line() = default;

        // How many bytes it takes at once, 0 when it is full, or the negative error number. Datagrams are
        // taken whole. `to` is what the sender gave.
        virtual int take (Bytes message, const BNetAddress* to) = 0;

        // For platform::WritableWait. Without one (-1) the line is asked again after 2 ms.
        virtual int descriptor() const = 0;

        // An error of take, or ETIMEDOUT after the longest stall. True when the line is over; false when only
        // that message is lost.
        virtual bool failed (int error) = 0;
    };

    struct Message
    {
        std::vector<uint8_t> bytes;
        size_t taken = 0; // so many have gone out already
        BNetAddress to;
    };

    using Messages = std::deque<Message>;

    // What becomes of a message for a line that is behind. May change what waits, but for a message that has
    // begun to go out.
    enum class Fate
    {
        waits,
        settled, // There is nothing more to send.
        refused
    };

    using Rule = Fate (*) (Messages& waiting, Bytes message);

    enum class Kind
    {
        stream,  // The line cares for the bytes only: messages that wait are joined.
        messages // They stay apart.
    };

    // The name stands in the log when a message is refused.
    SendQueue (Line&, Kind, const BString& nameOfLine, Rule ruleForSlowLine = nullptr);
    ~SendQueue(); // as close()

    SendQueue (const SendQueue&) = delete;
    SendQueue& operator= (const SendQueue&) = delete;

    void setName (const BString&);

    // A line that takes nothing for so long has failed; 0: never.
    void setLongestStall (int milliseconds);

    // 0: it has gone out, or will. ENOBUFS: it was refused whole, because too much waits. Else the error that
    // ended the line, or lost the message.
    int send (Bytes message, const BNetAddress* to = nullptr);

    // Drops what waits, but for what `isKept` says. The rest of a message that has begun to go out is asked
    // for too.
    void drop (bool (*isKept) (const Message&));

    // False when something still waits after that time.
    bool waitUntilSent (int milliseconds);

    // What waits is dropped and later messages fail. Nobody uses the line any more on return.
    void close();

    static constexpr size_t maxWaiting = 2 * 1024 * 1024;

private:
    using Clock = std::chrono::steady_clock;
    class Output;

    int fail (int reason) REQUIRES (lock);
    int refuse (size_t size) REQUIRES (lock);
    void add (Bytes message, size_t taken, const BNetAddress* to) REQUIRES (lock);

    // For the thread "Output".
    struct Outcome
    {
        Clock::time_point next; // when it has to look again, ready or not
        BString report;         // for the log; empty when there is nothing to tell
    };

    Outcome sendWaiting();
    void sendTurn() REQUIRES (lock);

    Line& line;
    const Kind kind;
    const Rule rule;

    mutable Mutex lock; // also keeps the order of sends
    Condition changed;
    BString name GUARDED_BY (lock);
    Messages waiting GUARDED_BY (lock);
    size_t waitingBytes GUARDED_BY (lock) = 0;
    int error GUARDED_BY (lock) = 0; // Nothing goes out any more.
    Clock::time_point lastProgress GUARDED_BY (lock){};
    std::chrono::milliseconds longestStall GUARDED_BY (lock){ 0 };
    size_t refusedSize GUARDED_BY (lock) = 0;   // of a message that is still to be reported
    bool wasReported GUARDED_BY (lock) = false; // one since the line fell behind
};

} // namespace Tarv
