#pragma once

#include <cstdint>
#include <span>

namespace Tarv
{

// Finds the modulus and the exponent in a public key in DER form. The key is either a bare pair of numbers,
// or such a pair wrapped together with the name of the algorithm.
class DERKeyReader
{
public:
    // Returns false if the data holds no such pair. The results point into `data`.
    bool read (std::span<const uint8_t> data);

    std::span<const uint8_t> modulus, exponent;

private:
    enum class Step
    {
        goOn,
        found,
        failed
    };

    Step walk (std::span<const uint8_t> data);
    Step takeNumber (std::span<const uint8_t> content);

    int sequences = 0;
    bool inBitString = false;
    bool inInnerSequence = false;
};

} // namespace Tarv
