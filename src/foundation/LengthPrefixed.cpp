#include "foundation/LengthPrefixed.h"

#include "foundation/CompareText.h"

namespace Tarv
{

namespace
{

constexpr int longest = 0xFFFF;
constexpr int prefix = 4; // hex digits

} // namespace

BString encodeLengthPrefixed (const BString& text)
{
    const BString field = text.length() > longest ? text.substring (0, longest) : text;
    return BString::hex16 (field.length(), prefix) + field;
}

int decodeLengthPrefixed (const BString& text, int pos, BString* field)
{
    if (pos < 0 || text.length() - pos < prefix)
        return 0;

    int length = 0;
    for (int i = 0; i < prefix; ++i)
    {
        const int digit = hexDigit (text.c_str()[pos + i]);
        if (digit < 0)
            return 0;
        length = length * 16 + digit;
    }
    if (text.length() - pos - prefix < length)
        return 0;
    *field = text.substring (pos + prefix, length);
    return prefix + length;
}

} // namespace Tarv
