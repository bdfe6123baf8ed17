#pragma once

#include "qtmnp/wire/PacketCodec.h"

#include <array>
#include <cstdint>
#include <optional>

// The question by which a server tells programs of this family from others. The client answers with a
// number that only they know how to compute; it protects nothing else.
namespace qtmnp
{

struct Challenge
{
    // Both come from the seed.
    static Challenge make (uint32_t seed);

    uint32_t answer() const;

    // The payloads of the question and of its answer. Any other length than theirs gives none.
    std::array<uint8_t, 5> write() const;
    static std::optional<Challenge> read (Bytes payload);
    static std::array<uint8_t, 4> writeAnswer (uint32_t answer);
    static std::optional<uint32_t> readAnswer (Bytes payload);

    // Goes into the seed of the answer. The same in every program that speaks the protocol.
    static constexpr uint32_t mask = 0x3C7A91E5;

    uint32_t value = 0;
    uint8_t draws = 1;
};

} // namespace qtmnp
