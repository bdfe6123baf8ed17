#include "midi/ports/MidiDeviceFactory.h"

#include "midi/ports/MidiDeviceBase.h"
#include "midi/ports/MidiManager.h"
#include "platform/lock.h"

namespace Tr
{

using Tarv::BString;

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
    if (! isOutdated.exchange (false)) // Reset before the enumeration, so that a change during it counts.
        return;
    for (const auto isInput : { false, true })
    {
        auto& ports = isInput ? inputs : outputs;
        enumerate (isInput, ports);
        numbers[isInput].assign ({ ports.begin(), ports.end() });
    }
}

int MidiDeviceFactory::count (bool isInput)
{
    const Lock hold (lock);
    refreshDescriptors();
    return (isInput ? inputs : outputs).size();
}

void MidiDeviceFactory::displayNames (bool isInput, Tarv::BStringList& list)
{
    const Lock hold (lock);
    refreshDescriptors();
    list.list.clear();
    for (const auto* port : isInput ? inputs : outputs)
        list.list.add (port->displayName());
}

void MidiDeviceFactory::descriptors (bool isInput, Descriptors& list)
{
    const Lock hold (lock);
    refreshDescriptors();
    list.clear();
    for (const auto* port : isInput ? inputs : outputs)
        list.add (port->clone().release());
}

std::vector<PortNumbers::Known> MidiDeviceFactory::listSharedNames (bool isInput)
{
    const Lock hold (lock);
    return numbers[isInput].listShared();
}

void MidiDeviceFactory::restoreNumbers (bool isInput, const std::vector<PortNumbers::Known>& stored)
{
    bool isChanged = false;
    {
        const Lock hold (lock);
        isChanged = numbers[isInput].restore (stored);
    }
    if (isChanged)
        portsChanged();
}

void MidiDeviceFactory::forgetNumbers (const BString& portId)
{
    const Lock hold (lock);
    for (auto& ofDirection : numbers)
        ofDirection.forget (portId);
}

void MidiDeviceFactory::portsChanged()
{
    isOutdated = true;
    markChanged();
}

void MidiDeviceFactory::setAutoAliasPrefix (const BString& prefix)
{
    const auto old = getAutoAliases();
    if (old.enabled)
        old.update ({}, {});
    {
        const Lock hold (aliasLock);
        autoAliases.prefix = prefix;
    }
    if (old.enabled)
        askForRefresh();
}

void MidiDeviceFactory::switchAutoAliases (bool on, bool numberSeparately)
{
    {
        const Lock hold (aliasLock);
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
    const Lock hold (aliasLock);
    return autoAliases;
}

void MidiDeviceFactory::askForRefresh()
{
    markChanged();
    if (auto* manager = MidiManager::getExisting())
        manager->scheduleRefresh (50);
}

} // namespace Tr
