#include "platform/linux/system/printable_text.h"

#include <cstdint>

namespace platform
{

namespace
{

constexpr char32_t invalid = 0xFFFD;

// Reads the character at `at` and moves `at` behind it. If the bytes are no valid character, `at` moves by
// one byte.
char32_t readUtf8 (std::string_view text, size_t& at)
{
    const auto first = static_cast<uint8_t> (text[at++]);
    if (first < 0x80)
        return first;

    const size_t more = first >= 0xF0 ? 3 : first >= 0xE0 ? 2 : 1;
    if (first < 0xC2 || first > 0xF4 || text.size() - at < more)
        return invalid;

    char32_t character = first & (0x3Fu >> more);
    for (size_t i = 0; i < more; ++i)
    {
        const auto next = static_cast<uint8_t> (text[at + i]);
        if ((next & 0xC0) != 0x80)
            return invalid;
        character = character << 6 | (next & 0x3F);
    }

    constexpr char32_t smallest[] = { 0, 0x80, 0x800, 0x10000 };
    if (character < smallest[more] || character > 0x10FFFF || (character >= 0xD800 && character < 0xE000))
        return invalid;
    at += more;
    return character;
}

} // namespace

std::string toPrintable (std::string_view text)
{
    std::string result;
    for (size_t at = 0; at < text.size();)
    {
        const auto start = at;
        const auto character = readUtf8 (text, at);
        if (character < 32 || character == 127 || character == invalid)
            result += '?';
        else
            result += text.substr (start, at - start);
    }
    return result;
}

} // namespace platform
