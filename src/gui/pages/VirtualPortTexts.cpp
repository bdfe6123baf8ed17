/*
 * Holds the rules for naming, sorting and checking virtual ports, and words the message about
 * failed deletions. Sorting and display both use nameOf(), so the order matches the names that the
 * user sees.
 */
#include "gui/pages/VirtualPortTexts.h"

#include "foundation/BStringList.h"

#include <algorithm>

using Tr::VirtualPort;

namespace VirtualPortTexts
{

static constexpr int longestName = 31; // in bytes
static constexpr size_t maxNames = 9;  // in one message

// The OUT side, which other programs write to, is an input of this program.
Tarv::BString nameOf (const VirtualPort& port)
{
    return port.outName.isEmpty() ? port.inName : port.outName;
}

static int kindOf (const VirtualPort& port)
{
    // 1 is a port with only an OUT side, 2 one with only an IN side and 3 a pair. isBefore() sorts
    // by these numbers.
    return port.inName.isEmpty() ? 1 : port.outName.isEmpty() ? 2 : 3;
}

bool isBefore (const VirtualPort& a, const VirtualPort& b)
{
    const auto compare = Tarv::BStringList::compareIgnoreCase;
    if (const int order = compare (nameOf (a), nameOf (b)); order != 0)
        return order < 0;
    if (kindOf (a) != kindOf (b))
        return kindOf (a) < kindOf (b);
    // Decides between pairs that share the OUT name: "A" with "B" comes before "A" with "C". Two
    // equal ports give false in both directions, as sorting requires.
    return compare (a.outName + a.inName, b.outName + b.inName) < 0;
}

Tarv::BString usableName (const Tarv::BString& typed)
{
    const auto name = typed.trim();
    // Blanks at the ends don't count, because the name is trimmed first. 31 bytes are accepted, 32
    // are not.
    return name.length() <= longestName ? name : Tarv::BString();
}

bool isTaken (const std::vector<VirtualPort>& ports, const Tarv::BString& name)
{
    // The pointer to a member lets one search serve both sides. If only an IN side has the name,
    // the second search fails and the name isn't taken.
    const auto isAny = [&] (Tarv::BString VirtualPort::*side)
    {
        return std::any_of (ports.begin(), ports.end(),
                            [&] (const VirtualPort& port) { return port.*side == name; });
    };
    return isAny (&VirtualPort::inName) && isAny (&VirtualPort::outName);
}

Tarv::BString textForFailed (const std::vector<Tarv::BString>& names)
{
    if (names.size() == 1)
        return Tarv::BString::format ("The virtual MIDI port \"%s\" was removed before.",
                                      names.front().c_str());
    // Nine names are still listed, one per line; from ten on, only their number is given.
    if (names.size() > maxNames)
        return Tarv::BString::format ("%d of these virtual MIDI ports were removed before.",
                                      static_cast<int> (names.size()));
    Tarv::BString text = "These virtual MIDI ports were removed before:";
    for (const auto& name : names)
        text += "\n" + name;
    return text;
}

} // namespace VirtualPortTexts
