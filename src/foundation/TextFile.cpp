#include "foundation/TextFile.h"

#include "platform/system.h"

#include <cstdint>
#include <cstdio>
#include <memory>
#include <new>
#include <string_view>
#include <vector>

namespace Tarv
{

namespace
{

struct Encoding
{
    std::string_view mark;
    size_t unit; // in bytes
    bool bigEndian;
};

// The longer marks come first, because a UTF-32 mark begins with the UTF-16 one.
constexpr Encoding encodings[] = {
    { std::string_view ("\x00\x00\xFE\xFF", 4), 4, true },
    { std::string_view ("\xFF\xFE\x00\x00", 4), 4, false },
    { "\xEF\xBB\xBF", 1, false },
    { "\xFE\xFF", 2, true },
    { "\xFF\xFE", 2, false },
};

// If the last unit is incomplete, the missing bytes count as zeros.
template <typename Unit>
BString decode (std::string_view bytes, bool bigEndian)
{
    std::vector<Unit> units ((bytes.size() + sizeof (Unit) - 1) / sizeof (Unit) + 1);
    for (size_t i = 0; i < bytes.size(); ++i)
    {
        const size_t place = i % sizeof (Unit);
        const size_t shift = 8 * (bigEndian ? sizeof (Unit) - 1 - place : place);
        units[i / sizeof (Unit)] |=
            static_cast<Unit> (static_cast<Unit> (static_cast<uint8_t> (bytes[i])) << shift);
    }
    return BString (units.data());
}

BString decode (std::string_view bytes)
{
    for (const auto& encoding : encodings)
    {
        if (! bytes.starts_with (encoding.mark))
            continue;
        bytes.remove_prefix (encoding.mark.size());
        if (encoding.unit == 4)
            return decode<uint32_t> (bytes, encoding.bigEndian);
        if (encoding.unit == 2)
            return decode<char16_t> (bytes, encoding.bigEndian);
        break;
    }
    return BString (bytes);
}

} // namespace

bool readTextFile (const BString& path, BString* text)
{
    constexpr int64_t largest = INT32_MAX - 4;

    const auto close = [] (std::FILE* open) { std::fclose (open); };
    const std::unique_ptr<std::FILE, decltype (close)> file (platform::openFile (path.c_str(), "rb"), close);
    if (file == nullptr || fseeko (file.get(), 0, SEEK_END) != 0)
        return false;
    const int64_t size = ftello (file.get());
    if (size < 0 || size > largest || fseeko (file.get(), 0, SEEK_SET) != 0)
        return false;

    const std::unique_ptr<char[]> bytes (new (std::nothrow) char[static_cast<size_t> (size) + 1]);
    const bool complete =
        bytes != nullptr
        && std::fread (bytes.get(), 1, static_cast<size_t> (size), file.get()) == static_cast<size_t> (size);
    *text = complete ? decode ({ bytes.get(), static_cast<size_t> (size) }) : BString();
    return complete;
}

} // namespace Tarv
