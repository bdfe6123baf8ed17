#include "foundation/crypto/DERKeyReader.h"

#include <algorithm>

namespace Tarv
{

bool DERKeyReader::read (std::span<const uint8_t> data)
{
    return walk (data) == Step::found;
}

DERKeyReader::Step DERKeyReader::walk (std::span<const uint8_t> data)
{
    constexpr uint8_t integer = 0x02, bitString = 0x03, sequence = 0x30;

    while (! data.empty())
    {
        if (data.size() < 2)
            return Step::failed;
        const uint8_t tag = data[0];
        uint64_t length = data[1];
        size_t header = 2;
        if (length >= 0x80)
        {
            const size_t extra = length - 0x80;
            if (extra < 1 || extra > 4 || data.size() < 2 + extra)
                return Step::failed;
            length = 0;
            for (; header < 2 + extra; ++header)
                length = length << 8 | data[header];
        }
        if (length > data.size() - header)
            return Step::failed;

        auto content = data.subspan (header, length);
        data = data.subspan (header + length);

        auto step = Step::goOn;
        if (tag == sequence)
        {
            ++sequences;
            if (inBitString)
            {
                if (inInnerSequence)
                    return Step::failed;
                inInnerSequence = true;
            }
            step = walk (content);
        }
        else if (tag == bitString)
        {
            if (inBitString || content.empty())
                return Step::failed;
            inBitString = true;
            step = walk (content.subspan (1)); // the first byte is the number of unused bits
        }
        else if (tag == integer)
        {
            if (inInnerSequence || sequences == 1)
                step = takeNumber (content);
        }
        else
        {
            modulus = {};
        }

        if (step != Step::goOn)
            return step;
    }
    return Step::goOn;
}

DERKeyReader::Step DERKeyReader::takeNumber (std::span<const uint8_t> content)
{
    if (std::ranges::all_of (content, [] (uint8_t byte) { return byte == 0; }))
        return Step::goOn;
    if (modulus.empty())
    {
        modulus = content;
        return Step::goOn;
    }
    exponent = content;
    return Step::found;
}

} // namespace Tarv
