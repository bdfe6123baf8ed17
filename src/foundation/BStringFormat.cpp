// Converts numbers and other values to text.

#include "foundation/BString.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <memory>

namespace Tarv
{

namespace
{

constexpr char hexDigits[] = "0123456789ABCDEF";

void appendHexByte (std::string& text, uint8_t byte)
{
    text += hexDigits[byte >> 4];
    text += hexDigits[byte & 15];
}

template <typename Number>
BString decimal (Number value)
{
    char digits[24];
    const auto end = std::to_chars (digits, digits + sizeof digits, value).ptr;
    return { digits, static_cast<int> (end - digits) };
}

BString hexNumber (uint32_t value, int minDigits, int maxDigits)
{
    char digits[8];
    int count = 0;
    for (; count < maxDigits && (value != 0 || count < minDigits); value >>= 4)
        digits[sizeof digits - static_cast<size_t> (++count)] = hexDigits[value & 15];
    return { digits + sizeof digits - count, count };
}

} // namespace

BString BString::formatV (const char* pattern, va_list args)
{
    constexpr int largest = 0x100000;

    char brief[512] = "";
    va_list again;
    va_copy (again, args);
    const int needed = std::vsnprintf (brief, sizeof brief, pattern, args);
    BString result;
    if (needed < static_cast<int> (sizeof brief))
    {
        result = BString (brief);
    }
    else
    {
        const int size = std::min (needed, largest - 1) + 1;
        const std::unique_ptr<char[]> text (new char[static_cast<size_t> (size)]);
        std::vsnprintf (text.get(), static_cast<size_t> (size), pattern, again);
        result = BString (text.get());
    }
    va_end (again);
    return result;
}

BString BString::format (const char* pattern, ...)
{
    va_list args;
    va_start (args, pattern);
    BString result = formatV (pattern, args);
    va_end (args);
    return result;
}

void BString::printf (const char* pattern, ...)
{
    va_list args;
    va_start (args, pattern);
    *this = formatV (pattern, args);
    va_end (args);
}

BString BString::fromInt (int value)
{
    return decimal (value);
}

BString BString::fromInt64 (int64_t value)
{
    return decimal (value);
}

BString BString::fromDouble (double value, int width, int decimals)
{
    constexpr int longestWhole = 320; // sign, 309 digits and the point
    decimals = std::clamp (decimals, 0, 0x10000);
    width = std::clamp (width, -0x10000, 0x10000);

    std::string text (static_cast<size_t> (longestWhole + decimals), ' ');
    const auto end =
        std::to_chars (text.data(), text.data() + text.size(), value, std::chars_format::fixed, decimals).ptr;
    text.resize (static_cast<size_t> (end - text.data()));
    const auto minLength = static_cast<size_t> (std::abs (width));
    if (text.size() < minLength)
        text.insert (width < 0 ? text.size() : 0, minLength - text.size(), ' ');
    return text;
}

BString BString::hex16 (int value, int minDigits)
{
    return hexNumber (static_cast<uint32_t> (value) & 0xFFFF, minDigits, 4);
}

BString BString::hex32 (int value, int minDigits)
{
    return hexNumber (static_cast<uint32_t> (value), std::max (minDigits, 1), 8);
}

BString BString::hexDump (const void* data, int length, int maxBytes)
{
    if (data == nullptr)
        return {};

    const bool cut = maxBytes >= 1 && maxBytes < length;
    const int shown = cut ? maxBytes : length;
    std::string text;
    text.reserve (static_cast<size_t> (std::max (shown, 0)) * 3 + 3);
    for (int i = 0; i < shown; ++i)
    {
        if (i > 0)
            text += ' ';
        appendHexByte (text, static_cast<const uint8_t*> (data)[i]);
    }
    if (cut)
        text += "...";
    return text;
}

BString BString::urlEncode() const
{
    constexpr std::string_view unchanged =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-./;=@~";

    std::string text;
    text.reserve (static_cast<size_t> (length()) * 2);
    for (const char c : view())
    {
        if (unchanged.find (c) != std::string_view::npos)
        {
            text += c;
        }
        else
        {
            text += '%';
            appendHexByte (text, static_cast<uint8_t> (c));
        }
    }
    return text;
}

} // namespace Tarv
