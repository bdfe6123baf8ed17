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
    // Returns false for null and for an alias that is in the list already.
    bool add (MIDIAlias* alias);

    void clear() { aliases.clear(); }

    bool contains (const MIDIAlias* alias) const;

    int size() const { return static_cast<int> (aliases.size()); }

    bool isEmpty() const { return aliases.empty(); }

    MIDIAlias* operator[] (int index) const { return aliases[static_cast<size_t> (index)]; }

    auto begin() const { return aliases.begin(); }

    auto end() const { return aliases.end(); }

    bool operator== (const MIDIAliasList&) const = default;

    // Replaces the content by a list that stands in a project text at `position`: "MIDA", the number of
    // names, the names. Missing aliases are created. Returns the number of characters read, or 0 if the list
    // is damaged.
    int readBinary (const Tarv::BString& text, int position, int direction); // Not used yet.

    // Does the same with the children named Port of an element. Not used yet.
    void readTextList (const Tarv::BXmlElement& element, int direction);

    // Returns a text such as "Keys, Synth". A name that contains a comma stands in double quotes.
    Tarv::BString joinNames() const;

private:
    std::vector<MIDIAlias*> aliases;
};

} // namespace Tr
