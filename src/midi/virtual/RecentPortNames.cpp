#include "midi/virtual/RecentPortNames.h"

#include <algorithm>

namespace Tr
{

using Tarv::BString;

constexpr uint32_t lifetime = 30000;

void RecentPortNames::Names::remember (bool isInput, const BString& name, uint32_t now)
{
    auto& list = names[isInput];
    if (std::find (list.begin(), list.end(), name) == list.end())
        list.push_back (name);
    lastChange = now;
}

bool RecentPortNames::Names::forget (bool isInput, const BString& name)
{
    return std::erase (names[isInput], name) != 0;
}

bool RecentPortNames::Names::expire (uint32_t now)
{
    const bool isEmpty = names[0].empty() && names[1].empty();
    if (isEmpty || now - lastChange <= lifetime)
        return false;
    names[0].clear();
    names[1].clear();
    return true;
}

void RecentPortNames::added (bool isInput, const BString& name, uint32_t now)
{
    if (name.isEmpty())
        return;
    fresh.remember (isInput, name, now);
    if (gone.forget (isInput, name))
        gone.lastChange = now;
}

void RecentPortNames::removed (bool isInput, const BString& name, uint32_t now)
{
    if (name.isEmpty())
        return;
    gone.remember (isInput, name, now);
    if (fresh.forget (isInput, name))
        fresh.lastChange = now;
}

void RecentPortNames::takeBack (bool isInput, const BString& name)
{
    gone.forget (isInput, name);
    fresh.forget (isInput, name);
}

bool RecentPortNames::wasRemoved (bool isInput, const BString& name) const
{
    const auto& list = gone.names[isInput];
    return std::find (list.begin(), list.end(), name) != list.end();
}

void RecentPortNames::appendTo (bool isInput, Tarv::BStringList& names) const
{
    for (const auto* list : { &gone, &fresh })
        for (const auto& name : list->names[isInput])
            names.list.add (name);
}

bool RecentPortNames::expire (uint32_t now)
{
    const bool hasExpired = gone.expire (now);
    return fresh.expire (now) || hasExpired;
}

} // namespace Tr
