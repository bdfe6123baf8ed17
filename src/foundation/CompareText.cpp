#include "foundation/CompareText.h"

#include <cstring>

namespace Tarv
{

int compareChars (const char* a, const char* b, bool ignoreCase, int n)
{
    if (n == 0)
        return *a != 0 ? 1 : 0;
    if (! ignoreCase)
        return n == INT_MAX ? std::strcmp (a, b) : std::strncmp (a, b, static_cast<size_t> (n));

    for (; *a != 0 && *b != 0; ++a, ++b)
    {
        if (*a != *b)
        {
            const auto upperA = static_cast<unsigned char> (upperCase (*a));
            const auto upperB = static_cast<unsigned char> (upperCase (*b));
            if (upperA != upperB)
                return upperA < upperB ? -1 : 1;
        }
        if (n != INT_MAX && --n == 0)
            return 0;
    }
    return static_cast<int> (*a != 0) - static_cast<int> (*b != 0);
}

BString splitVersionSuffix (const BString& version, int* rank)
{
    static constexpr struct
    {
        const char* text;
        int rank;
    } suffixes[] = { { "alpha", 0 }, { "beta", 1 }, { "rc", 2 },    { "rc1", 2 }, { "rc2", 3 },
                     { "rc3", 4 },   { "rc4", 5 },  { "trial", 6 }, { "demo", 7 } };

    for (const auto& suffix : suffixes)
    {
        if (version.endsWith (suffix.text))
        {
            *rank = suffix.rank;
            return version.withoutSuffix (suffix.text);
        }
    }
    *rank = 8;
    return version;
}

int compareVersions (const BString& a, const BString& b)
{
    int rankA = 0;
    int rankB = 0;
    const BString numbersA = splitVersionSuffix (a.lowerCase(), &rankA);
    const BString numbersB = splitVersionSuffix (b.lowerCase(), &rankB);
    for (int posA = 0, posB = 0; posA < numbersA.length() || posB < numbersB.length();)
    {
        const int numberA = numbersA.nextToken (&posA, '.').toInt();
        const int numberB = numbersB.nextToken (&posB, '.').toInt();
        if (numberA != numberB)
            return numberA < numberB ? -1 : 1;
    }
    return static_cast<int> (rankA > rankB) - static_cast<int> (rankA < rankB);
}

} // namespace Tarv
