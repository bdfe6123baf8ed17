#pragma once

#include <cstdint>

namespace Tr
{

// Splits a SysEx message of MIDI 1.0 into packets with up to 6 bytes of data.
class UMPSysExEncoder
{
public:
    class Listener
    {
    public:
        virtual ~Listener() = default;

        virtual void onSysExPacket (const uint8_t* packet) = 0; // 8 bytes, valid during the call
    };

    explicit UMPSysExEncoder (Listener& listenerOfPackets) : listener (listenerOfPackets) {}

    // Takes one whole message, from F0 to F7.
    void encode (const uint8_t* bytes, int length);

    int group = 0;

private:
    Listener& listener;
};

} // namespace Tr
