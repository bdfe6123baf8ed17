#include "midi/ports/AutoAliases.h"

#include "midi/ports/MidiDeviceDescriptor.h"
#include "midi/routing/MIDIAliasManager.h"
#include "midi/routing/MidiLock.h"

#include <algorithm>
#include <set>

namespace Tr
{

using Tarv::BString;

bool AutoAliases::isAutoAliasName (const BString& name) const
{
    if (prefix.isEmpty() || ! name.startsWith ((prefix + " ").c_str()))
        return false;

    const auto number = name.substring (prefix.length() + 1);
    const auto* p = number.c_str();
    if (*p == '-')
        ++p;
    return *p != 0
           && std::all_of (p, number.c_str() + number.length(), [] (char c) { return c >= '0' && c <= '9'; });
}

std::vector<AutoAliases::Pair> AutoAliases::pairPorts (const Ports& inputs, const Ports& outputs) const
{
    std::vector<Pair> pairs;
    std::set<const MidiDeviceDescriptor*> used;

    const auto findPartner = [&] (const MidiDeviceDescriptor& port, const Ports& others)
    {
        const MidiDeviceDescriptor* partner = nullptr;
        for (const auto strict : { true, false })
            for (const auto* other : others)
                if (partner == nullptr && port.matches (other, strict))
                    partner = other;
        return partner != nullptr && used.insert (partner).second ? partner : nullptr;
    };

    for (size_t i = 0; i < std::max (inputs.size(), outputs.size()); ++i)
    {
        if (i < inputs.size() && used.insert (inputs[i]).second)
            pairs.push_back ({ inputs[i], findPartner (*inputs[i], outputs) });
        if (i < outputs.size() && used.insert (outputs[i]).second)
            pairs.push_back ({ findPartner (*outputs[i], inputs), outputs[i] });
    }
    return pairs;
}

void AutoAliases::assign (int number, const MidiDeviceDescriptor* port) const
{
    if (port == nullptr)
        return;

    auto* aliases = MIDIAliasManager::instance();
    const auto index =
        aliases->assignOrCreate (BString::format ("%s %d", prefix.c_str(), number), port->displayName(),
                                 port->isInput ? MIDIAlias::input : MIDIAlias::output);
    if (auto* alias = aliases->getAlias (index))
        alias->setFlag (MIDIAlias::automatic | MIDIAlias::passMark, true);
}

void AutoAliases::update (const Ports& inputs, const Ports& outputs) const
{
    if (prefix.isEmpty())
        return;

    const MIDIAliasManager::Update update;
    const MidiLock hold;
    auto* aliases = MIDIAliasManager::instance();
    for (int i = 0; auto* alias = aliases->getAlias (i); ++i)
        alias->setFlag (MIDIAlias::passMark, false);

    if (enabled && numberSeparately)
    {
        for (const auto* ports : { &outputs, &inputs })
            for (size_t i = 0; i < ports->size(); ++i)
                assign (static_cast<int> (i) + 1, (*ports)[i]);
    }
    else if (enabled)
    {
        int number = 0;
        for (const auto& pair : pairPorts (inputs, outputs))
        {
            ++number;
            assign (number, pair.input);
            assign (number, pair.output);
        }
    }

    for (int i = 0; auto* alias = aliases->getAlias (i); ++i)
        if (alias->hasFlag (MIDIAlias::automatic) && ! alias->hasFlag (MIDIAlias::passMark)
            && isAutoAliasName (alias->getName()))
        {
            alias->setFlag (MIDIAlias::automatic, false);
            aliases->assignDevice (*alias, {});
        }
}

} // namespace Tr
