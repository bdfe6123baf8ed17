#pragma once

#include "foundation/BString.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace Tr
{

// Returns the length of a whole message with this status byte, or 0 if that isn't fixed.
int midiMessageLength (uint8_t status);

// In bytes. Longer SysEx messages are dropped, so that an endless one can't use up the memory.
constexpr int longestSysEx = 1 << 20;

// Whether these bytes are exactly one message.
bool isWholeMessage (const uint8_t* bytes, int length);

// Makes whole MIDI 1.0 messages out of the bytes of one source. Incomplete messages are dropped. A real-time
// byte is passed on at once. Running status is restored. Short messages allocate no memory.
class ByteParser
{
public:
    enum Source
    {
        // A continuous stream, such as a serial line. A message may continue in the next call. If an open
        // SysEx is interrupted by any other status byte than a real-time byte, it is dropped.
        line,

        // Each call brings messages of its own. Only a SysEx may come in pieces, with other messages between
        // them. A call that begins with a data byte or F7 continues the SysEx.
        packets
    };

    explicit ByteParser (Source sourceOfBytes);

    // Calls `function` (const uint8_t* message, int length) for each message. Returns false if a SysEx was
    // longer than longestSysEx and was dropped: then call logDroppedSysEx. Only one thread at a time may call
    // this.
    template <typename Function>
    bool parse (const uint8_t* bytes, int length, Function&& function)
    {
        struct Caller final : Output
        {
            explicit Caller (Function& called) : call (called) {}

            void parsed (const uint8_t* message, int size) override { call (message, size); }

            Function& call;
        } output (function);

        return parseBytes (bytes, length, output);
    }

    // Call this when bytes of the source were lost. The next call of `parse` first drops the unfinished
    // message. Thread-safe.
    void dropUnfinished() { dropWanted.store (true); }

private:
    class Output
    {
    public:
        virtual void parsed (const uint8_t* message, int length) = 0;

    protected:
        ~Output() = default;
    };

    bool parseBytes (const uint8_t* bytes, int length, Output& output);
    void parseStatus (uint8_t byte, Output& output);
    bool parseData (uint8_t byte, Output& output);
    void dropSysEx();

    const Source source;
    std::atomic<bool> dropWanted{ false };

    uint8_t message[3] = {}; // a short message; its status byte stays as running status
    int count = 0;           // bytes of `message` so far; 0: no status byte

    std::vector<uint8_t> sysEx; // the open SysEx; empty if there is none
    bool isInSysEx = false;     // whether data bytes belong to the SysEx
    bool isSkipping = false;    // whether the SysEx was too long, so that its rest is dropped
};

void logDroppedSysEx (const Tarv::BString& nameOfSource);

} // namespace Tr
