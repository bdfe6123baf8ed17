#include "midi/ports/PortNames.h"

#include <algorithm>

namespace Tr
{

using Tarv::BString;

namespace
{

bool isDigit (char16_t c)
{
    return c >= '0' && c <= '9';
}

bool isBlank (char16_t c)
{
    return c >= 1 && c <= ' ';
}

BString withoutPrefix (const BString& name, const char* prefix)
{
    return name.startsWith (prefix, true) ? name.substring (BString (prefix).length()) : name;
}

using Wide = std::u16string_view;

// Returns the length of the common beginning, or 0 if that is less than half of the first text.
size_t commonLength (Wide a, Wide b)
{
    const auto differ = std::mismatch (a.begin(), a.end(), b.begin(), b.end()).first;
    const auto length = static_cast<size_t> (differ - a.begin());
    return length < a.size() / 2 ? 0 : length;
}

Wide skipBlanks (Wide text)
{
    while (! text.empty() && text.front() <= ' ')
        text.remove_prefix (1);
    return text;
}

BString toText (Wide text)
{
    return BString (text.data(), static_cast<int> (text.size())).trim();
}

// Removes from both texts what stands before their common part. Returns false if there is none.
bool findCommonPart (Wide& a, Wide& b)
{
    for (size_t i = 0; i < a.size(); ++i)
        for (size_t j = 0; j < b.size(); ++j)
        {
            const auto length = commonLength (a.substr (i), b.substr (j));
            if (length >= a.size() / 2 && length >= b.size() / 2)
            {
                a = skipBlanks (a.substr (i));
                b = skipBlanks (b.substr (j));
                return true;
            }
        }
    return false;
}

} // namespace

BString stripNumberPrefix (const BString& name)
{
    const auto* text = name.c_str();
    const auto* p = text;
    while (isDigit (*p))
        ++p;
    if (p == text)
        return name;
    if (*p == ' ')
        ++p;
    if (*p != '-' || ! isBlank (p[1]))
        return name;

    ++p;
    while (isBlank (*p))
        ++p;
    return p;
}

BString baseName (const BString& name)
{
    auto rest = stripNumberPrefix (name);
    auto end = rest.length();
    while (end > 0 && (isDigit (rest.c_str()[end - 1]) || rest.c_str()[end - 1] == ' '))
        --end;
    const auto tail = rest.substring (end);

    rest = withoutPrefix (rest.substring (0, end), "From ");
    rest = rest.withoutSuffix (" In", true).withoutSuffix (" Input", true);
    rest = withoutPrefix (rest, "To ");
    rest = rest.withoutSuffix (" Out", true).withoutSuffix (" Output", true);
    return rest + tail;
}

BString commonNamePart (const BString& nameA, const BString& nameB)
{
    const auto strippedA = stripNumberPrefix (nameA);
    const auto strippedB = stripNumberPrefix (nameB);
    Wide a = strippedA.toWide();
    Wide b = strippedB.toWide();
    if (! findCommonPart (a, b))
        return {};

    const auto length = commonLength (a, b);
    const auto restA = toText (a.substr (length));
    const auto restB = toText (b.substr (length));
    const auto differByNumber =
        ! restA.isEmpty() && ! restB.isEmpty() && (isDigit (restA.c_str()[0]) || isDigit (restB.c_str()[0]));
    return differByNumber ? BString() : toText (a.substr (0, length));
}

BString partnerName (const BString& name)
{
    static constexpr const char* pairs[][2] = { { "MIDIMATE II 1", "MIDIMATE II 2" },
                                                { "MIDIMATE II [1]", "MIDIMATE II [2]" },
                                                { "MIDIMATE II Port 1", "MIDIMATE II Port 2" } };
    for (const auto& [first, second] : pairs)
    {
        if (name.startsWith (first))
            return second + name.substring (BString (first).length());
        if (name.startsWith (second))
            return first + name.substring (BString (second).length());
    }
    return {};
}

bool isKnownInterfaceName (const BString& name)
{
    static constexpr const char* beginnings[] = { "MIDIMATE",    "ESI M4U",      "MIDISPORT", "USB MIDI",
                                                  "USB2.0-MIDI", "iConnectMIDI", "UMONE",     "TarvBox DIN" };
    if (name.startsWith ("Delta"))
        return name.indexOf ("MIDI") >= 0;
    return std::any_of (std::begin (beginnings), std::end (beginnings),
                        [&] (const char* beginning) { return name.startsWith (beginning); });
}

} // namespace Tr
