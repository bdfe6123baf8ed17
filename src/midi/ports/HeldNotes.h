#pragma once

#include "midi/ports/ByteParser.h"

#include <array>
#include <bitset>
#include <cstdint>
#include <mutex>
#include <vector>

namespace Tr
{

// The notes and pedals that a stream of MIDI leaves on. Any thread may call.
class HeldNotes final : private ByteParser::Output
{
public:
    void follow (const uint8_t* bytes, int length);

    // The same for one whole message, where several senders share the stream.
    void followMessage (const uint8_t* message, int length);

    // The messages that end them all; empty when nothing is on.
    std::vector<uint8_t> takeReleases();

private:
    void parsed (const uint8_t* data, int length) override;

    struct Channel
    {
        std::bitset<128> notes;
        bool pedal = false;
    };

    std::mutex lock; // Guards what follows.
    ByteParser parser;
    std::array<Channel, 16> channels;
};

} // namespace Tr
