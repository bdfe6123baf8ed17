#include "midi2/PropertyChunk.h"

namespace Tr
{

static std::span<const uint8_t> toBytes (std::string_view text)
{
    return { reinterpret_cast<const uint8_t*> (text.data()), text.size() };
}

static std::string_view toText (std::span<const uint8_t> bytes)
{
    return { reinterpret_cast<const char*> (bytes.data()), bytes.size() };
}

void PropertyChunk::write (CIWriter& message) const
{
    message.number (static_cast<uint32_t> (requestId), 1)
        .number (static_cast<uint32_t> (header.size()), 2)
        .data (toBytes (header))
        .number (static_cast<uint32_t> (count), 2)
        .number (static_cast<uint32_t> (number), 2)
        .number (static_cast<uint32_t> (data.size()), 2)
        .data (toBytes (data));
}

const char* PropertyChunk::read (const CIReader& message)
{
    constexpr int headerPlace = CIReader::headerSize + 3;
    const int sizeOfHeader = static_cast<int> (message.numberAt (headerPlace - 2, 2));
    const int place = headerPlace + sizeOfHeader;
    const int sizeOfData = static_cast<int> (message.numberAt (place + 4, 2));
    if (message.size < frameSize)
        return "chunk too small.";
    if (message.size < frameSize + sizeOfHeader)
        return "chunk too small (does not fit header)";
    if (message.size < frameSize + sizeOfHeader + sizeOfData)
        return "chunk too small (does not fit payload)";

    requestId = readRequestId (message);
    header = toText (message.dataAt (headerPlace, sizeOfHeader));
    count = static_cast<int> (message.numberAt (place, 2));
    number = static_cast<int> (message.numberAt (place + 2, 2));
    data = toText (message.dataAt (place + 6, sizeOfData));
    return nullptr;
}

} // namespace Tr
