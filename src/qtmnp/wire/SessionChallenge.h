#pragma once

#include "qtmnp/wire/PacketCodec.h"

#include <array>
#include <cstdint>
#include <optional>

// The challenge by which a server recognises programs that speak this protocol. The client answers with a
// number that other programs can't compute. Nothing else is protected by it.
namespace qtmnp
{

struct Challenge
{
    // Derives both values from the seed.
    static Challenge make (uint32_t seed);

    uint32_t answer() const;

    // The payloads of the challenge and of its answer. If a payload has the wrong length, reading it returns
    // an empty result.
    std::array<uint8_t, 5> write() const;
    static std::optional<Challenge> read (Bytes payload);
    static std::array<uint8_t, 4> writeAnswer (uint32_t answer);
    static std::optional<uint32_t> readAnswer (Bytes payload);

    // Part of the seed of the answer. The same in every program that speaks the protocol.
    static constexpr uint32_t mask = 0x3C7A91E5;

    uint32_t value = 0;
    uint8_t draws = 1;
};

} // namespace qtmnp
