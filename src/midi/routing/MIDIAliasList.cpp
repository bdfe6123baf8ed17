#include "midi/routing/MIDIAliasList.h"

#include "midi/routing/MIDIAlias.h"

#include <algorithm>

namespace Tr
{

using Tarv::BString;

bool MIDIAliasList::add (MIDIAlias* alias)
{
    if (alias == nullptr || contains (alias))
        return false;
    aliases.push_back (alias);
    return true;
}

bool MIDIAliasList::contains (const MIDIAlias* alias) const
{
    return std::find (aliases.begin(), aliases.end(), alias) != aliases.end();
}

BString MIDIAliasList::joinNames() const
{
    BString names;
    for (const auto* alias : aliases)
    {
        if (! alias->isValid())
            continue;
        if (! names.isEmpty())
            names += ", ";
        const auto name = alias->getName();
        names += name.indexOf (",") < 0 ? name : name.quoted();
    }
    return names;
}

} // namespace Tr
