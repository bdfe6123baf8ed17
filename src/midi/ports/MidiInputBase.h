#pragma once

#include "foundation/BTimer.h"
#include "midi/ports/ByteParser.h"
#include "midi/ports/HeldNotes.h"
#include "midi/ports/LateNotes.h"
#include "midi/ports/MIDIMessage.h"
#include "midi/ports/MidiDeviceBase.h"
#include "platform/lock.h"

#include <atomic>
#include <cstdint>
#include <vector>

namespace Tr
{

// A MIDI port from which messages come. They go to the data listener whole, and one at a time.
//
// Messages may come back to the port, on the same thread or another, while one is being delivered. They
// wait until that one is done. Endless feedback ends with an error in the log.
class MidiInputBase : public MidiDeviceBase
{
public:
    class DataListener
    {
    public:
        virtual ~DataListener() = default;

        // The message is valid only during the call.
        virtual void dataReceived (MidiInputBase& input, MIDIMessage& message) = 0;

        // Who played these notes can't end them any more.
        virtual void notesLeftOn (MidiInputBase& input, const std::vector<HeldNotes::Message>& endings) = 0;
    };

    explicit MidiInputBase (std::unique_ptr<MidiDeviceDescriptor> portDescriptor,
                            ByteParser::Source sourceOfBytes = ByteParser::packets);

    // Bytes that the port received, with the time at which they came: see MIDIMessage. From one thread, which
    // holds the port but no lock that a listener could need.
    void deliver (const uint8_t* bytes, int length, int64_t time);

    // One whole message, from any thread. False for anything else, for a closed port, and for a real-time
    // byte that is not wanted.
    bool inject (MIDIMessage& message);

    // Ends what was played here and is still on. Done when the port closes; a port that stays open while its
    // source is away calls it too. Any thread may, and has it done after the message that is being delivered.
    void endNotes();

    // The source was silent, and what it has played meanwhile comes now, this message first. For a moment,
    // which each further call begins anew, notes wait here: only those begin that are still held then. All
    // else goes on at once. Any thread; what it delivers afterwards comes after it.
    void catchUp();

    // Something of what was received is missing: an open SysEx doesn't go on. Any thread.
    void dropUnfinished() { parser.dropUnfinished(); }

    bool isInUse() const override { return depth.load() > 0; }

    // Whether this thread is inside a delivery, of any port: then it must not wait for other threads.
    static bool isThreadDelivering();

    // Set by the MIDI manager.
    std::atomic<DataListener*> dataListener{ nullptr };
    std::atomic<bool> passActiveSensing{ true };
    std::atomic<bool> passClock{ true };

protected:
    void onClosed() override;

private:
    class Delivery;

    enum class Step
    {
        message,
        endNotes,
        catchUp,       // until the message's time
        beginLateNotes // if that is over
    };

    // What waits for its turn. Both vectors keep their storage.
    struct Queue
    {
        struct Piece
        {
            Step step;
            int length;
            int64_t time;
            MIDIAlias* source;
        };

        std::vector<uint8_t> bytes;
        std::vector<Piece> pieces;
        void add (Step step, const MIDIMessage& message);
        void clear();
    };

    bool isWanted (uint8_t realtimeByte) const;
    bool take (MIDIMessage& message);
    void takeStep (Step step, int64_t time = 0);
    bool beginTurn (Step step, const MIDIMessage& message);
    void handOver (Step step, MIDIMessage& message);
    void play (DataListener& listener, MIDIMessage& message);
    void beginLateNotes (DataListener* listener);
    void drain();
    bool takeQueue();

    ByteParser parser; // of what is received

    std::atomic<int> depth{ 0 }; // calls in progress, on all threads

    enum class Turn
    {
        free,
        taken,    // Some call delivers...
        isAwaited // ...and takes the queue before it ends.
    };

    std::atomic<Turn> turn{ Turn::free };
    Mutex queueLock; // also for the change to `isAwaited` and back
    Queue waiting GUARDED_BY (queueLock);

    // Touched only by the call that has the turn.
    Queue draining;
    HeldNotes heldNotes;
    LateNotes lateNotes;
    int64_t catchesUpUntil = 0; // 0: it doesn't

    struct : Tarv::BTimer::Listener
    {
        void onTimer (Tarv::BTimer*) override { input->takeStep (Step::beginLateNotes); }

        MidiInputBase* input;
    } onMomentOver;

    Tarv::BTimer momentTimer;
};

} // namespace Tr
