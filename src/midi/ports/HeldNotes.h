#pragma once

#include <array>
#include <bitset>
#include <cstdint>
#include <vector>

namespace Tr
{

// The notes, pedals and bent pitch wheels that a row of whole messages leaves on. Guarded by its owner.
class HeldNotes
{
public:
    using Message = std::array<uint8_t, 3>;

    void follow (const uint8_t* message, int length);

    bool isEmpty() const;

    // Whether it has on what this message ends, and to have that on.
    bool holds (const uint8_t* ending) const;
    void hold (const uint8_t* ending);

    // What ends them all, in this order: pedals, notes, pitch wheels.
    std::vector<Message> endings() const;

    // Whether the message ends a note, lifts a pedal or lets a pitch wheel go.
    static bool isEnding (const uint8_t* message, int length);

    // Whether it ends everything of a kind on its channel, whoever plays there.
    static bool endsAll (const uint8_t* message, int length);

private:
    static constexpr std::array<uint8_t, 4> pedals = { 64, 66, 67, 69 }; // sustain, sostenuto, soft, hold

    struct Channel
    {
        std::bitset<128> notes;
        std::bitset<pedals.size()> down;
        bool isBent = false;

        bool operator== (const Channel&) const = default;
    };

    static size_t findPedal (uint8_t controller); // the number of pedals when it is none

    std::array<Channel, 16> channels;
};

} // namespace Tr
