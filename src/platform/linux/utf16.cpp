/*
 * Converts text between UTF-8 and UTF-16 one character at a time, with a char32_t as the step
 * between. Each loop decodes a character and appends it in the other encoding. Broken input does
 * not end a conversion: it yields a replacement character and the loop goes on.
 */
#include "platform/linux/utf16.h"

#include <cstdint>

namespace platform
{

namespace
{

constexpr char32_t invalid = 0xFFFD;

// Reads one character at `at` and moves it on, by one byte when the bytes are no character.
char32_t readUtf8 (std::string_view text, size_t& at)
{
    const auto first = static_cast<uint8_t> (text[at++]);
    if (first < 0x80)
        return first;

    const size_t more = first >= 0xF0 ? 3 : first >= 0xE0 ? 2 : 1;
    if (first < 0xC2 || first > 0xF4 || text.size() - at < more)
        return invalid;

    // Keeps the value bits of the first byte. For C3 A9 the mask is 0x1F and leaves 3, and the
    // loop makes 3 << 6 | 0x29 = 0xE9.
    char32_t character = first & (0x3Fu >> more);
    for (size_t i = 0; i < more; ++i)
    {
        const auto next = static_cast<uint8_t> (text[at + i]);
        if ((next & 0xC0) != 0x80)
            return invalid;
        character = character << 6 | (next & 0x3F);
    }

    // Refuses values written with too many bytes: E0 80 80 gives 0, which is below 0x800.
    constexpr char32_t smallest[] = { 0, 0x80, 0x800, 0x10000 };
    if (character < smallest[more] || character > 0x10FFFF || (character >= 0xD800 && character < 0xE000))
        return invalid;
    // Moves on only after all checks, so after a failure the next read starts right behind the
    // first byte.
    at += more;
    return character;
}

void appendUtf8 (std::string& text, char32_t character)
{
    const auto append = [&] (char32_t byte) { text += static_cast<char> (byte); };
    if (character < 0x80)
        return append (character);

    const int more = character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
    constexpr char32_t lead[] = { 0, 0xC0, 0xE0, 0xF0 };
    append (lead[more] | character >> (6 * more));
    for (int i = more - 1; i >= 0; --i)
        append (0x80 | (character >> (6 * i) & 0x3F));
}

} // namespace

std::u16string toUtf16 (std::string_view text)
{
    std::u16string result;
    result.reserve (text.size());
    for (size_t at = 0; at < text.size();)
    {
        const auto character = readUtf8 (text, at);
        if (character < 0x10000)
        {
            result += static_cast<char16_t> (character);
            continue;
        }
        // U+1F600 becomes D83D DE00: 0xD7C0 + 0x7D and 0xDC00 + 0x200.
        result += static_cast<char16_t> (0xD7C0 + (character >> 10));
        result += static_cast<char16_t> (0xDC00 + (character & 0x3FF));
    }
    return result;
}

std::string toUtf8 (std::u16string_view text)
{
    std::string result;
    result.reserve (text.size());
    for (size_t at = 0; at < text.size(); ++at)
    {
        const char32_t unit = text[at];
        // The bound is tested first, so a high surrogate at the very end counts as unpaired.
        const bool paired = at + 1 < text.size() && (text[at + 1] & 0xFC00) == 0xDC00;
        if ((unit & 0xF800) != 0xD800)
            appendUtf8 (result, unit);
        else if ((unit & 0xFC00) == 0xD800 && paired)
            appendUtf8 (result, 0x10000 + ((unit & 0x3FF) << 10) + (text[++at] & 0x3FF));
        else
            appendUtf8 (result, invalid);
    }
    return result;
}

} // namespace platform
