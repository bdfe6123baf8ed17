#pragma once

#include "foundation/BString.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace Tr
{

// Length of the whole message with this status byte; 0 when it is not fixed.
int midiMessageLength (uint8_t status);

// The longest SysEx that is carried: one that never ends must not take all memory.
constexpr int longestSysEx = 1 << 20;

// Whether these bytes are exactly one message.
bool isWholeMessage (const uint8_t* bytes, int length);

// Makes whole MIDI 1.0 messages out of the bytes of one source. A message comes out whole or not at all, and
// a real-time byte at once. Running status is restored. A short message allocates nothing.
class ByteParser
{
public:
    enum Source
    {
        // A stream without borders, like a serial line: a message may go on in the next call. Any status but
        // a real-time byte ends an open SysEx, which is dropped.
        line,

        // Each call brings messages of its own, but a SysEx may come in pieces, with other messages between
        // them: a call that begins with a data byte or F7 goes on with it.
        packets
    };

    explicit ByteParser (Source sourceOfBytes);

    // Calls the function (const uint8_t* message, int length) for each message. One thread at a time. False
    // when a SysEx has become longer than longestSysEx and was dropped: see logDroppedSysEx.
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

    // After a gap: what has begun doesn't go on. Any thread; the next call of `parse` begins with it.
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

    uint8_t message[3] = {}; // a short one; its status stays for the next
    int count = 0;           // of its bytes so far; 0 without a status

    std::vector<uint8_t> sysEx; // the open one; empty when there is none
    bool isInSysEx = false;     // Data bytes belong to it.
    bool isSkipping = false;    // It has become too long, and the rest goes too.
};

void logDroppedSysEx (const Tarv::BString& nameOfSource);

} // namespace Tr
