#include "foundation/Utf8.h"

#include <algorithm>
#include <string>

namespace Tarv
{

int utf8Encode (uint32_t codePoint, char* out)
{
    const auto continuation = [codePoint] (int shift)
    { return static_cast<char> (0x80 | (codePoint >> shift & 0x3F)); };

    if (codePoint == 0)
        return 0;
    if (codePoint < 0x80)
    {
        out[0] = static_cast<char> (codePoint);
        return 1;
    }
    if (codePoint < 0x800)
    {
        out[0] = static_cast<char> (0xC0 | codePoint >> 6);
        out[1] = continuation (0);
        return 2;
    }
    if (codePoint < 0x10000)
    {
        out[0] = static_cast<char> (0xE0 | codePoint >> 12);
        out[1] = continuation (6);
        out[2] = continuation (0);
        return 3;
    }
    // Unpaired surrogates can give code points that are too large. The mask keeps the first byte valid.
    out[0] = static_cast<char> (0xF0 | (codePoint >> 18 & 7));
    out[1] = continuation (12);
    out[2] = continuation (6);
    out[3] = continuation (0);
    return 4;
}

int utf8Decode (const uint8_t* p, int available, uint32_t* codePoint)
{
    if (available < 1 || p[0] == 0)
        return 0;

    const uint8_t lead = p[0];
    int length = 1;
    uint32_t bits = lead;
    if ((lead & 0xE0) == 0xC0)
    {
        length = 2;
        bits = lead & 0x1F;
    }
    else if ((lead & 0xF0) == 0xE0)
    {
        length = 3;
        bits = lead & 0x0F;
    }
    else if ((lead & 0xF8) == 0xF0)
    {
        length = 4;
        bits = lead & 0x07;
    }
    for (int i = 1; i < length; ++i)
    {
        if (i == available)
            return 0;
        if ((p[i] & 0xC0) != 0x80)
        {
            *codePoint = lead;
            return 1;
        }
        bits = bits << 6 | (p[i] & 0x3F);
    }
    *codePoint = bits;
    return length;
}

BString cleanUtf8 (const uint8_t* text, int length)
{
    std::string cleaned;
    char encoded[4];
    uint32_t letter = 0;
    while (const int used = utf8Decode (text, length, &letter))
    {
        const bool isControl = letter < 32 || (letter >= 127 && letter < 160);
        const bool isNoLetter = (letter >= 0xD800 && letter < 0xE000) || letter > 0x10FFFF;
        cleaned.append (encoded,
                        static_cast<size_t> (utf8Encode (isControl || isNoLetter ? '?' : letter, encoded)));
        text += used;
        length -= used;
    }
    return BString (cleaned);
}

BString cleanUtf8 (const BString& text)
{
    return cleanUtf8 (reinterpret_cast<const uint8_t*> (text.c_str()), text.length());
}

BString latin1ToUtf8 (const BString& text)
{
    return BString (text.toUtf32());
}

BString cutUtf8 (const BString& text, int maxBytes)
{
    if (text.length() <= maxBytes)
        return text;

    const char* bytes = text.c_str();
    int end = std::max (maxBytes, 0);
    while (end > 0 && (bytes[end] & 0xC0) == 0x80)
        --end;
    return text.substring (0, end);
}

BString cutToUnits (const BString& text, int units)
{
    const auto* bytes = reinterpret_cast<const uint8_t*> (text.c_str());
    int place = 0;
    while (place < text.length())
    {
        uint32_t character = 0;
        const int size = utf8Decode (bytes + place, text.length() - place, &character);
        units -= character > 0xFFFF ? 2 : 1;
        if (size == 0 || units < 0)
            break;
        place += size;
    }
    return cutUtf8 (text, place);
}

} // namespace Tarv
