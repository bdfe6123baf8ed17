#include "qtmnp/wire/SessionChallenge.h"

#include <algorithm>
#include <random>

namespace qtmnp
{

namespace
{
constexpr uint8_t maxDraws = 32;
}

Challenge Challenge::make (uint32_t seed)
{
    std::mt19937 numbers (seed);
    const auto value = static_cast<uint32_t> (numbers());
    return { value, static_cast<uint8_t> (numbers() % maxDraws + 1) };
}

uint32_t Challenge::answer() const
{
    std::mt19937 numbers (value ^ mask);
    numbers.discard (std::clamp<uint8_t> (draws, 1, maxDraws) - 1u);
    return static_cast<uint32_t> (numbers());
}

std::array<uint8_t, 5> Challenge::write() const
{
    std::array<uint8_t, 5> payload;
    write32 (payload.data(), value);
    payload[4] = draws;
    return payload;
}

std::optional<Challenge> Challenge::read (Bytes payload)
{
    if (payload.size() != 5)
        return {};
    return Challenge{ read32 (payload.data()), payload[4] };
}

std::array<uint8_t, 4> Challenge::writeAnswer (uint32_t answer)
{
    std::array<uint8_t, 4> payload;
    write32 (payload.data(), answer);
    return payload;
}

std::optional<uint32_t> Challenge::readAnswer (Bytes payload)
{
    if (payload.size() != 4)
        return {};
    return read32 (payload.data());
}

} // namespace qtmnp
