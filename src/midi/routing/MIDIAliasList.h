#pragma once

#include "foundation/BString.h"

#include <vector>

namespace Tarv
{
class BXmlElement;
}

namespace Tr
{

class MIDIAlias;

// Some aliases, each once. Owns none.
class MIDIAliasList
{
public:
    // False for null and for an alias that is in the list already.
    bool add (MIDIAlias* alias);

    void clear() { aliases.clear(); }

    bool contains (const MIDIAlias* alias) const;

    int size() const { return static_cast<int> (aliases.size()); }

    bool isEmpty() const { return aliases.empty(); }

    MIDIAlias* operator[] (int index) const { return aliases[static_cast<size_t> (index)]; }

    auto begin() const { return aliases.begin(); }

    auto end() const { return aliases.end(); }

    bool operator== (const MIDIAliasList&) const = default;

    // Replaces the list by the tagged one that stands in a project text at the position: "MIDA", the
    // count, the names. Aliases are made when missing. Returns the characters used, 0 for a damaged list.
    int readBinary (const Tarv::BString& text, int position, int direction); // Nothing calls this yet.

    // The same from the children named Port of an element. Nothing calls this yet.
    void readTextList (const Tarv::BXmlElement& element, int direction);

    // "Keys, Synth"; a name with a comma stands in double quotes.
    Tarv::BString joinNames() const;

private:
    std::vector<MIDIAlias*> aliases;
};

} // namespace Tr
