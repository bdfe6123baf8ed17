#include "midi/ports/PortNumbers.h"

#include "foundation/CompareText.h"

#include <algorithm>
#include <set>
#include <utility>

namespace Tr
{

using Tarv::BString;

namespace
{

bool comesBefore (const MidiDeviceDescriptor* a, const MidiDeviceDescriptor* b)
{
    if (const auto order = a->name.compareNatural (b->name, true); order != 0)
        return order < 0;
    // The natural order takes "Port 01" and "Port 1" as equal, but ports with exactly the same name must be
    // adjacent.
    if (const auto order = Tarv::compareChars (a->name.c_str(), b->name.c_str(), true); order != 0)
        return order < 0;
    if (const auto order = (a->portId + a->interfaceId) <=> (b->portId + b->interfaceId); order != 0)
        return order < 0;
    return a->index < b->index;
}

// Calls the function for the ports of each name. The ports must be sorted.
template <typename Function>
void forEachName (PortNumbers::Ports ports, Function&& function)
{
    for (auto first = ports.begin(); first != ports.end();)
    {
        const auto isOther = [&] (const MidiDeviceDescriptor* port)
        { return ! port->name.equals ((*first)->name, true); };
        const auto next = std::find_if (first, ports.end(), isOther);
        function (PortNumbers::Ports (first, next));
        first = next;
    }
}

// If ports of one interface can't be told apart in another way, adds the position of each one to its name.
// Returns whether there were any.
bool nameByPlace (PortNumbers::Ports ports)
{
    if (ports.size() < 2)
        return false;
    std::vector<size_t> places;
    for (size_t i = 0; i < ports.size(); ++i)
        if (! ports[i]->interfaceId.isEmpty()
            && std::count_if (ports.begin(), ports.end(),
                              [&] (const MidiDeviceDescriptor* other)
                              { return ports[i]->isSamePort (other); })
                   > 1)
            places.push_back (i);
    for (const auto place : places)
        ports[place]->name += BString::format (" %d", static_cast<int> (place) + 1);
    return ! places.empty();
}

} // namespace

void PortNumbers::assign (Ports ports)
{
    for (auto* port : ports)
        port->instance = 0;
    std::sort (ports.begin(), ports.end(), comesBefore);
    bool isRenamed = false;
    forEachName (ports, [&] (Ports alike) { isRenamed |= nameByPlace (alike); });
    if (isRenamed)
        std::sort (ports.begin(), ports.end(), comesBefore);
    forEachName (ports, [this] (Ports alike) { number (alike); });
}

void PortNumbers::number (Ports alike)
{
    std::vector<Key> keys;
    std::set<int> taken;
    for (auto* port : alike)
        if (const auto last = known.find (keys.emplace_back (keyOf (*port)));
            last != known.end() && taken.insert (last->second).second)
            port->instance = last->second;

    auto key = keys.begin();
    for (int lowest = 1; auto* port : alike)
    {
        const auto& own = *key++;
        for (; port->instance == 0; ++lowest)
            if (taken.insert (lowest).second)
                port->instance = lowest;
        const auto last = known.find (own);
        if ((port->portId.isEmpty() && port->interfaceId.isEmpty())
            || (last != known.end() && last->second == port->instance))
            continue;
        const auto& name = std::get<0> (own);
        for (auto other = known.lower_bound ({ name, {}, {} });
             other != known.end() && std::get<0> (other->first) == name;)
            if (other->second == port->instance) // the port that had this number is absent
                other = known.erase (other);
            else
                ++other;
        known[own] = port->instance;
    }
    if (alike.size() == 1 && alike.front()->instance == 1)
        alike.front()->instance = 0;
}

std::vector<PortNumbers::Known> PortNumbers::listShared() const
{
    std::map<BString, int> counts;
    for (const auto& [key, number] : known)
        ++counts[std::get<0> (key)];
    std::vector<Known> result;
    for (const auto& [key, number] : known)
        if (const auto& [name, port, interface] = key; counts[name] > 1 || number > 1)
            result.push_back ({ name, port, interface, number });
    return result;
}

bool PortNumbers::restore (const std::vector<Known>& stored)
{
    const auto before = std::exchange (known, {});
    for (const auto& port : stored)
        known[{ port.name.lowerCase(), port.portId.lowerCase(), port.interfaceId.lowerCase() }] = port.number;
    return known != before;
}

void PortNumbers::forget (const BString& portId)
{
    std::erase_if (known, [&] (const auto& each) { return std::get<1> (each.first).equals (portId, true); });
}

PortNumbers::Key PortNumbers::keyOf (const MidiDeviceDescriptor& port)
{
    return { port.name.lowerCase(), port.portId.lowerCase(), port.interfaceId.lowerCase() };
}

} // namespace Tr
