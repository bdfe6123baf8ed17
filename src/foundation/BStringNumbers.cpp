// Reads numbers, dates and times from text.

#include "foundation/BString.h"
#include "foundation/CompareText.h"

#include <algorithm>
#include <string_view>

namespace Tarv
{

namespace
{

// Reads a text up to its NUL, or up to `end` if that comes first.
struct Reader
{
    const char* p;
    const char* end;

    explicit Reader (const BString& text, int start = 0) :
        p (text.c_str() + start),
        end (text.c_str() + text.length())
    {
    }

    Reader (const char* from, const char* to) : p (from), end (to) {}

    char peek (int ahead = 0) const { return end - p > ahead ? p[ahead] : '\0'; }

    bool take (char c)
    {
        if (peek() != c)
            return false;
        ++p;
        return true;
    }

    // Blanks are control characters, the space, the no-break space and the byte-order mark.
    void skipBlanks()
    {
        for (;;)
        {
            const std::string_view rest (p, static_cast<size_t> (end - p));
            if (! rest.empty() && static_cast<uint8_t> (rest[0]) < 0x21)
                ++p;
            else if (rest.starts_with ("\xC2\xA0"))
                p += 2;
            else if (rest.starts_with ("\xEF\xBB\xBF"))
                p += 3;
            else
                return;
        }
    }
};

struct Number
{
    uint64_t magnitude = 0;
    bool negative = false;
    bool isTooLarge = false; // even for 64 bits
    int digits = 0;

    void readDigits (Reader& from, int base = 10)
    {
        const auto factor = static_cast<unsigned> (base);
        for (int digit; (digit = hexDigit (from.peek())) >= 0 && digit < base; ++from.p, ++digits)
        {
            isTooLarge |= magnitude > (UINT64_MAX - static_cast<unsigned> (digit)) / factor;
            magnitude = magnitude * factor + static_cast<unsigned> (digit);
        }
    }

    // Reads an optional minus sign and digits.
    bool read (Reader& from)
    {
        negative = from.take ('-');
        readDigits (from);
        return digits > 0;
    }

    // Whether this is a number that fits into so many bits, including the sign.
    bool fits (int bits) const
    {
        const auto most = (uint64_t{ 1 } << (bits - 1)) - (negative ? 0 : 1);
        return digits > 0 && ! isTooLarge && magnitude <= most;
    }

    int64_t value() const { return static_cast<int64_t> (negative ? 0 - magnitude : magnitude); }

    int toInt() const { return static_cast<int> (value()); }

    bool isWithin (int low, int high) const { return fits (32) && value() >= low && value() <= high; }
};

// Reads a number that may only have blanks around it.
bool readWholeField (Reader from, Number& number)
{
    from.skipBlanks();
    if (! number.read (from))
        return false;
    from.skipBlanks();
    return from.p == from.end;
}

// Reads a number of a date or time. It must have from `minBytes` to `maxBytes` bytes.
bool readPart (Reader& from, int minBytes, int maxBytes, int low, int high, int* out)
{
    const char* const start = from.p;
    Number number;
    number.read (from);
    const auto used = from.p - start;
    *out = number.toInt();
    return used >= minBytes && used <= maxBytes && number.isWithin (low, high);
}

bool readYearFirst (Reader& from, char separator, int* month, int* day)
{
    if (! from.take (separator))
        return false;
    const char* const start = from.p;
    from.skipBlanks();
    const int blanks = static_cast<int> (std::min<ptrdiff_t> (from.p - start, 2));
    return readPart (from, 2 - blanks, 2 - blanks, 1, 12, month) && from.take (separator)
           && readPart (from, 2, 2, 1, 31, day);
}

bool readMonthAndYear (Reader& from, int* month, int* year)
{
    constexpr std::string_view names = "JanFebMarAprMayJunJulAugSepOctNovDec";

    if (from.end - from.p < 3)
        return false;
    for (size_t i = 0; i < names.size(); i += 3)
    {
        if (names.substr (i, 3) != std::string_view (from.p, 3))
            continue;
        *month = static_cast<int> (i / 3) + 1;
        from.p += 3;
        from.skipBlanks();
        return readPart (from, 1, INT_MAX, 1900, 2999, year);
    }
    return false;
}

// Reads "am" or "pm" after the time. Returns false if the hour doesn't fit it.
bool applyHalfOfDay (Reader& from, int* hours)
{
    from.skipBlanks();
    const char half = upperCase (from.peek());
    if ((half != 'A' && half != 'P') || upperCase (from.peek (1)) != 'M')
        return true;
    if (*hours > 12)
        return false;
    *hours = *hours % 12 + (half == 'P' ? 12 : 0);
    return true;
}

bool readTime (Reader from, int* hours, int* minutes, int* seconds)
{
    from.skipBlanks();
    if (! readPart (from, 1, INT_MAX, 0, 23, hours))
        return false;
    from.skipBlanks();
    return from.take (':') && readPart (from, 1, 2, 0, 59, minutes)
           && (seconds == nullptr || (from.take (':') && readPart (from, 1, 2, 0, 59, seconds)))
           && applyHalfOfDay (from, hours);
}

} // namespace

int BString::toInt() const
{
    Reader from (*this);
    from.skipBlanks();
    Number number;
    number.read (from);
    return number.fits (32) ? number.toInt() : 0;
}

unsigned BString::toUnsigned (unsigned dflt) const
{
    Number number;
    const bool isNumber = readWholeField (Reader (*this), number) && number.fits (number.negative ? 32 : 33);
    return isNumber ? static_cast<unsigned> (number.value()) : dflt;
}

int BString::hexToInt (int dflt) const
{
    const auto isBlankOrEnd = [] (char c) { return static_cast<uint8_t> (c) <= 0x20; };

    Reader from (*this);
    if (from.p == from.end)
        return dflt;
    while (from.p != from.end && isBlankOrEnd (*from.p))
        ++from.p;
    Number number;
    number.readDigits (from, 16);
    return isBlankOrEnd (from.peek()) ? number.toInt() : dflt;
}

int BString::scanInt (int* out, int start, bool allowHex) const
{
    *out = 0;
    start = std::max (start, 0);
    if (start >= length())
        return 0;

    Reader from (*this, start);
    const char* const begin = from.p;
    from.skipBlanks();
    const char* const sign = from.p;
    Number number;
    number.negative = from.take ('-');
    if (! number.negative)
        from.take ('+');
    int base = 10;
    if (allowHex && from.peek() == '0' && from.peek (1) == 'x')
    {
        from.p += 2;
        base = 16;
        if (from.p - sign == 2) // there was no sign before "0x"
        {
            number.negative = from.take ('-');
            if (! number.negative)
                from.take ('+');
        }
    }
    const bool begun = from.p != sign;
    number.readDigits (from, base);
    if (number.digits == 0)
        return begun ? -1 : 0;
    if (! number.fits (base == 16 && ! number.negative ? 33 : 32))
        return -1;
    *out = number.toInt();
    return static_cast<int> (from.p - begin);
}

bool BString::scanIntAt (int* out, int pos, int maxChars) const
{
    *out = 0;
    if (pos < 0 || pos >= length())
        return false;
    Reader from (*this, pos);
    if (maxChars >= 0 && maxChars < from.end - from.p)
        from.end = from.p + maxChars;
    Number number;
    if (! readWholeField (from, number) || ! number.fits (32))
        return false;
    *out = number.toInt();
    return true;
}

bool parseIntChars (const char* text, int64_t* out, int* consumed)
{
    const std::string_view all (text != nullptr ? text : "");
    Number number;
    const bool good = readWholeField ({ all.data(), all.data() + all.size() }, number) && number.fits (64);
    *out = good ? number.value() : 0;
    if (consumed != nullptr)
        *consumed = good ? static_cast<int> (all.size()) : 0;
    return good;
}

bool BString::parseDate (int* day, int* month, int* year, int* consumed) const
{
    Reader from (*this);
    from.skipBlanks();
    Number first;
    first.read (from);
    from.skipBlanks();
    const char separator = from.peek();
    bool good = false;
    if ((separator == '-' || separator == '/') && first.isWithin (1900, 2999))
    {
        *year = first.toInt();
        good = readYearFirst (from, separator, month, day);
    }
    else if (first.isWithin (1, 31))
    {
        *day = first.toInt();
        good = readMonthAndYear (from, month, year);
    }
    *day = good ? *day - 1 : 0;
    *month = good ? *month - 1 : 0;
    *year = good ? *year : 0;
    if (consumed != nullptr)
        *consumed = good ? static_cast<int> (from.p - c_str()) : 0;
    return good;
}

bool BString::parseTimeHM (int* hours, int* minutes) const
{
    const bool good = readTime (Reader (*this), hours, minutes, nullptr);
    if (! good)
        *hours = *minutes = 0;
    return good;
}

bool BString::parseTimeHMS (int* hours, int* minutes, int* seconds) const
{
    const bool good = readTime (Reader (*this), hours, minutes, seconds);
    if (! good)
        *hours = *minutes = *seconds = 0;
    return good;
}

} // namespace Tarv
