#pragma once

#include "midi/ports/ByteParser.h"
#include "midi/ports/MIDIMessage.h"
#include "midi/ports/MidiDeviceBase.h"

#include <atomic>
#include <cstdint>
#include <mutex>
#include <vector>

namespace Tr
{

// A MIDI port from which messages come. The native side hands over whatever bytes it got; complete
// messages go to the data listener, one at a time.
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
    };

    explicit MidiInputBase (std::unique_ptr<MidiDeviceDescriptor> portDescriptor);

    // Bytes that were received. Returns the number of bytes accounted for, -1 without a data listener.
    // Any thread may call it, without a lock that a listener could need.
    int deliver (MIDIMessage& message);

    // The same for bytes that the program itself puts in. They never mix with a message that is still
    // being received.
    int inject (MIDIMessage& message);

    bool isInUse() const override { return depth.load() > 0; }

    // Whether this thread is inside a delivery, of any port: then it must not wait for other threads.
    static bool isThreadDelivering();

    // Set by the MIDI manager.
    std::atomic<DataListener*> dataListener{ nullptr };
    std::atomic<bool> passActiveSensing{ true };
    std::atomic<bool> passClock{ true };

protected:
    void onClosed() override;

    // For inputs whose driver gives complete messages, and long SysEx in pieces: hands one on as it is.
    void deliverWhole (MIDIMessage& message);

    bool isWanted (uint8_t realtimeByte) const;

    // Concrete inputs set the first when they open, and stamp messages with the time since then when the
    // second is set, else with 0.
    std::atomic<uint32_t> openTime{ 0 };
    std::atomic<bool> stampTimes{ false };

private:
    class Delivery;
    class ParsedMessages;

    // Bytes that wait for their turn, in pieces of one origin. Both vectors keep their storage.
    struct Queue
    {
        struct Piece
        {
            int length;
            bool injected;
        };

        std::vector<uint8_t> bytes;
        std::vector<Piece> pieces;
        void add (const MIDIMessage& message, bool injected);
        void clear();
    };

    int take (MIDIMessage& message, bool injected);
    int drain (ParsedMessages& output);
    bool takeQueue();
    void resetParsers();

    ByteParser& parserFor (bool injected) { return injected ? injectedBytes : received; }

    std::atomic<int> depth{ 0 }; // calls in progress, on all threads

    std::mutex queueLock;   // guards what follows
    bool isParsing = false; // some call parses, and takes the queue before it ends
    bool resetWanted = false;
    Queue waiting;

    // Touched only by the call that set `isParsing`.
    Queue draining;
    ByteParser received;
    ByteParser injectedBytes;
};

} // namespace Tr
