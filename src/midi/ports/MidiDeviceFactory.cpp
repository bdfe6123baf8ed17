#include "midi/ports/MidiDeviceFactory.h"

#include "foundation/Clock.h"
#include "foundation/CompareText.h"
#include "midi/ports/MidiDeviceBase.h"
#include "midi/ports/MidiManager.h"

#include <algorithm>
#include <vector>

namespace Tr
{

using Tarv::BString;

namespace
{

constexpr uint32_t enumerationLifetime = 1500;

bool comesBefore (const MidiDeviceDescriptor* a, const MidiDeviceDescriptor* b)
{
    if (a == nullptr || b == nullptr)
        return a == nullptr && b != nullptr;
    if (const auto order = a->name.compareNatural (b->name, true); order != 0)
        return order < 0;
    // "Port 01" and "Port 1" are equal so far, but equal names must stand together.
    if (const auto order = Tarv::compareChars (a->name.c_str(), b->name.c_str(), true); order != 0)
        return order < 0;
    if (const auto order = (a->portId + a->interfaceId) <=> (b->portId + b->interfaceId); order != 0)
        return order < 0;
    return a->index < b->index;
}

void addUnique (std::vector<MidiDeviceDescriptor*>& list, MidiDeviceDescriptor* port)
{
    if (std::find (list.begin(), list.end(), port) == list.end())
        list.push_back (port);
}

} // namespace

void numberPorts (MidiDeviceFactory::Descriptors& ports)
{
    std::sort (ports.begin(), ports.end(), comesBefore);

    std::vector<MidiDeviceDescriptor*> alike; // of one interface, with nothing to tell them apart
    MidiDeviceDescriptor* previous = nullptr;
    for (auto* port : ports)
    {
        if (port == nullptr)
            continue;

        port->instance = 0;
        if (previous != nullptr && port->name.equals (previous->name, true))
        {
            if (! previous->interfaceId.isEmpty() && previous->isSamePort (port))
            {
                addUnique (alike, previous);
                addUnique (alike, port);
            }
            previous->instance = std::max (previous->instance, 1);
            port->instance = previous->instance + 1;
        }
        previous = port;
    }

    for (auto* port : alike)
    {
        port->name = BString::format ("%s %d", port->name.c_str(), port->instance);
        port->instance = 0;
    }
}

MidiDeviceFactory::~MidiDeviceFactory()
{
    leaveManager();
}

void MidiDeviceFactory::leaveManager()
{
    if (auto* manager = MidiManager::getExisting())
        manager->removeFactory (this, false);
}

BString MidiDeviceFactory::familyName() const
{
    const auto name = typeName (true);
    const auto shorter = name.withoutSuffix (" INPUT", true);
    return shorter == name ? name.withoutSuffix (" IN", true) : shorter;
}

void MidiDeviceFactory::refreshDescriptors()
{
    const auto now = std::max (Tarv::millisecondsSinceStart(), 1u); // 0 means never
    const auto last = lastRefresh.load();
    if (last != 0 && now - last < enumerationLifetime)
        return;

    lastRefresh = now; // Before the enumeration: a change during it counts.
    for (const auto isInput : { false, true })
    {
        auto& ports = isInput ? inputs : outputs;
        enumerate (isInput, ports);
        numberPorts (ports);
    }
}

int MidiDeviceFactory::count (bool isInput)
{
    const std::lock_guard hold (lock);
    refreshDescriptors();
    const auto& ports = isInput ? inputs : outputs;
    return static_cast<int> (
        std::count_if (ports.begin(), ports.end(), [] (const auto* port) { return port != nullptr; }));
}

void MidiDeviceFactory::displayNames (bool isInput, Tarv::BStringList& list)
{
    const std::lock_guard hold (lock);
    refreshDescriptors();
    list.list.clear();
    for (const auto* port : isInput ? inputs : outputs)
        if (port != nullptr)
            list.list.add (port->displayName());
}

void MidiDeviceFactory::descriptors (bool isInput, Descriptors& list)
{
    const std::lock_guard hold (lock);
    refreshDescriptors();
    list.clear();
    for (const auto* port : isInput ? inputs : outputs)
        if (port != nullptr)
            list.add (port->clone().release());
}

void MidiDeviceFactory::nativeNames (bool isInput, Tarv::BStringList& list)
{
    const std::lock_guard hold (lock);
    refreshDescriptors();
    list.list.clear();
    for (const auto* port : isInput ? inputs : outputs)
        if (port != nullptr && ! port->nativeName.isEmpty())
            list.list.add (port->nativeName);
}

void MidiDeviceFactory::portsChanged()
{
    lastRefresh = 0;
    markChanged();
}

void MidiDeviceFactory::setAutoAliasPrefix (const BString& prefix)
{
    const auto old = getAutoAliases();
    if (old.enabled)
        old.update ({}, {});
    {
        const std::lock_guard hold (aliasLock);
        autoAliases.prefix = prefix;
    }
    if (old.enabled)
        askForRefresh();
}

void MidiDeviceFactory::switchAutoAliases (bool on, bool numberSeparately)
{
    {
        const std::lock_guard hold (aliasLock);
        if (! on && ! autoAliases.enabled)
            return;
        autoAliases.enabled = on;
        autoAliases.numberSeparately = numberSeparately;
    }
    askForRefresh();
}

void MidiDeviceFactory::updateAutoAliases (const Descriptors& inputPorts, const Descriptors& outputPorts)
{
    getAutoAliases().update ({ inputPorts.begin(), inputPorts.end() },
                             { outputPorts.begin(), outputPorts.end() });
}

AutoAliases MidiDeviceFactory::getAutoAliases() const
{
    const std::lock_guard hold (aliasLock);
    return autoAliases;
}

void MidiDeviceFactory::askForRefresh()
{
    markChanged();
    if (auto* manager = MidiManager::getExisting())
        manager->scheduleRefresh (50);
}

} // namespace Tr
