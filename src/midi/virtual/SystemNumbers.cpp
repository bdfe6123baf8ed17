#include "midi/virtual/SystemNumbers.h"

#include <algorithm>

namespace Tr
{

using Tarv::BString;
using Tarv::BVar;

bool SystemNumbers::isFree (int number) const
{
    return std::ranges::find (entries, number, &Entry::number) == entries.end();
}

int SystemNumbers::take (const BString& name, const IsThere& isThere)
{
    auto known = std::ranges::find (entries, name, &Entry::name);
    int number = known == entries.end() ? 1 : known->number;
    if (known == entries.end())
    {
        while (number <= last && ! isFree (number))
            ++number;
        if (number > last)
        {
            known =
                std::ranges::find_if (entries, [&] (const Entry& entry) { return ! isThere (entry.name); });
            if (known == entries.end())
                return 0;
            number = known->number;
        }
    }
    if (known != entries.end())
        entries.erase (known);
    entries.push_back ({ name, number });
    return number;
}

BVar SystemNumbers::toJSON() const
{
    auto numbers = BVar::makeObject();
    for (const auto& [name, number] : entries)
        numbers.setMember (name, number);
    return numbers;
}

void SystemNumbers::fromJSON (const BVar& numbers, const IsThere& isThere)
{
    std::erase_if (entries, [&] (const Entry& entry) { return ! isThere (entry.name); });
    for (int i = 0; i < numbers.getNames().size(); ++i)
    {
        const auto& name = numbers.getNames()[i];
        const int number = numbers.getElements()[i].getInt();
        if (number >= 1 && number <= last && isFree (number)
            && std::ranges::find (entries, name, &Entry::name) == entries.end())
            entries.push_back ({ name, number });
    }
}

} // namespace Tr
