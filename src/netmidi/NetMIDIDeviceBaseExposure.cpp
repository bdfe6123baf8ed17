#include "midi/ports/MidiInputBase.h"
#include "midi/ports/MidiManager.h"
#include "midi/ports/TypeCodes.h"
#include "midi/routing/AutomaticRoutes.h"
#include "midi/routing/MIDIAliasManager.h"
#include "midi/routing/MIDIRouter.h"
#include "midi/virtual/DeviceVirtualPorts.h"
#include "midi/virtual/ZMIDIFactory.h"
#include "netmidi/NetMIDIDeviceBase.h"
#include "netmidi/NetMIDIFactoryBase.h"

#include <algorithm>

// The MIDI side of a device: its ports, its automatic routes, and the virtual ports that belong to it.

namespace Tr
{

using Tarv::BString;

// --- Ports --------------------------------------------------------------------------------------------

bool NetMIDIDeviceBase::requestPortOpen (bool isInput, std::weak_ptr<MidiDeviceBase> port)
{
    const std::lock_guard hold (lock);
    if (deleted)
        return false;
    if (! std::exchange (isInput ? inputOpenRequested : outputOpenRequested, true))
        markChanged (shownChanged);

    const std::lock_guard holdPorts (portLock);
    openPorts[isInput] = std::move (port);
    return true;
}

void NetMIDIDeviceBase::requestPortClose (bool isInput)
{
    const std::lock_guard hold (lock);
    if (! isConnecting() && ! isConnected())
        inputOpenRequested = outputOpenRequested = false;
    (isInput ? inputOpenRequested : outputOpenRequested) = false;
}

std::shared_ptr<MidiDeviceBase> NetMIDIDeviceBase::getPort (bool isInput) const
{
    const std::lock_guard hold (portLock);
    return openPorts[isInput].lock();
}

void NetMIDIDeviceBase::finishOpening (bool success, const BString& errorText)
{
    for (const bool isInput : { true, false })
        if (const auto port = getPort (isInput))
            port->finishOpen (success, errorText);
}

void NetMIDIDeviceBase::receiveMIDI (const uint8_t* bytes, int length, int64_t time)
{
    // The port is held while it works, since the MIDI manager may delete it meanwhile.
    const auto play = [&] (const uint8_t* data, int size)
    {
        MIDIMessage message (data, size, time);
        if (const auto port = getPort (true); port != nullptr && port->isOpen())
            static_cast<MidiInputBase&> (*port).inject (message);
    };
    if (! midiParser.parse (bytes, length, play))
        logDroppedSysEx (getVisibleName());
}

void NetMIDIDeviceBase::endNotes()
{
    if (const auto port = getPort (true))
        static_cast<MidiInputBase&> (*port).endNotes();
}

int NetMIDIDeviceBase::findPortIndex (bool isInput) const
{
    auto* manager = MidiManager::getExisting();
    if (manager == nullptr || ! shouldExpose())
        return -1;

    manager->refreshIfNeeded();
    const auto identifier = getPortIdentifier();
    for (int i = manager->countDevices (isInput) - 1; i >= 0; --i)
        if (const auto* entry = manager->getDevice (i, isInput); entry != nullptr && entry->isPresent())
        {
            // Two sessions of one peer have the same identifier.
            const auto descriptor = entry->getDescriptor();
            if (descriptor->typeCode() == factory->typeCode() && descriptor->interfaceId == identifier
                && descriptor->index == serialNumber)
                return i;
        }
    return -1;
}

bool NetMIDIDeviceBase::hasRequestedPort() const
{
    auto* aliases = MIDIAliasManager::getExisting();
    if (aliases == nullptr)
        return false;

    const auto isOpen = [] (const MIDIAlias& alias)
    { return alias.getPort() != nullptr && alias.getPort()->getState()->isOpen(); };
    for (const bool isInput : { true, false })
    {
        const int direction = isInput ? MIDIAlias::input : MIDIAlias::output;
        const auto portName = getPortName (isInput);
        MIDIAliasList ofPort;
        aliases->collectAliasesOfDevice (portName, direction, ofPort);
        ofPort.add (aliases->findAlias (portName, direction));
        if (std::any_of (ofPort.begin(), ofPort.end(),
                         [&] (const MIDIAlias* alias)
                         { return alias->countRequesters() > 0 && ! isOpen (*alias); }))
            return true;
    }
    return false;
}

// --- Exposure -----------------------------------------------------------------------------------------

bool NetMIDIDeviceBase::shouldExpose() const
{
    return exposed && ! deleted && factory != nullptr && (factory->enabled || factory->isStarted());
}

void NetMIDIDeviceBase::listChanged()
{
    updateExposure();
}

// One thread at a time does it. It begins again when others wanted the same meanwhile, so that what it does
// last fits the state that they saw.
void NetMIDIDeviceBase::updateExposure()
{
    if (factory == nullptr)
        return;
    {
        const std::lock_guard hold (lock);
        applyExposureAgain = true;
        if (isApplyingExposure)
            return;
        isApplyingExposure = true;
    }
    for (;;)
    {
        {
            const std::lock_guard hold (lock);
            if (! std::exchange (applyExposureAgain, false))
            {
                isApplyingExposure = false;
                return;
            }
        }
        applyExposure();
    }
}

void NetMIDIDeviceBase::applyExposure()
{
    const bool isExposed = shouldExpose();
    const int mode = virtualPortsMode;
    const bool hasRoutes = isExposed && factory->autoRoutes && mode != 0;
    if (hasRoutes)
        createAutoRoutes();
    else
        holdRoutes (autoRouteHolder, {});

    // A family that starts again soon leaves virtual ports as they are.
    const bool isStarted = factory->isStarted();
    const bool hasVirtualPorts =
        isExposed && isStarted && (mode == 1 || (mode == -1 && factory->virtualPortsDefault));
    if (hasVirtualPorts)
        createVirtualPortRoutes();
    else if (isStarted || deleted || ! factory->enabled)
        removeVirtualPortRoutes();

    // Ports that these need may come later.
    auto* manager = MidiManager::getExisting();
    if (manager != nullptr && (hasRoutes || hasVirtualPorts))
        manager->listListeners.add (this);
    else if (manager != nullptr)
        manager->listListeners.remove (this);
}

// --- Routes -------------------------------------------------------------------------------------------

// Makes these the routes of the holder: adds those that are missing and releases all others.
void NetMIDIDeviceBase::holdRoutes (RouteHolder& holder, const RouteEnds& wanted)
{
    auto* router = MIDIRouter::getExisting();
    if (router == nullptr)
        return;

    const MIDIAliasManager::Update aliasUpdate;
    const MIDIRouter::Update routeUpdate;
    for (int i = 0; auto* route = router->getRoute (i); ++i)
        if (! route->hasFlag (MIDIRoute::deleted)
            && std::find (wanted.begin(), wanted.end(), std::pair (route->getFrom(), route->getTo()))
                   == wanted.end())
            releaseRoute (*route, &holder);

    for (const auto& [from, to] : wanted)
        holdRoute (from, to, &holder);
}

NetMIDIDeviceBase::PortAliases NetMIDIDeviceBase::findOwnAliases() const
{
    auto* manager = MidiManager::getExisting();
    if (manager == nullptr)
        return {};
    return { manager->getDeviceAlias (findPortIndex (true), true),
             manager->getDeviceAlias (findPortIndex (false), false) };
}

void NetMIDIDeviceBase::createAutoRoutes()
{
    const auto own = findOwnAliases();
    if (own.input == nullptr || own.output == nullptr)
        return;

    RouteEnds wanted;
    auto* aliases = MIDIAliasManager::instance();
    for (int i = 0; auto* alias = aliases->getAlias (i); ++i)
        if (alias->getFamilyCode() == TypeCode::ZMID && alias->hasFlag (MIDIAlias::directPort)
            && alias->isValid()
            && MidiManager::getExisting()->getAliasPortState (alias) >= MidiManager::closedRequested)
        {
            if (alias->isInput())
                wanted.emplace_back (alias, own.output);
            else
                wanted.emplace_back (own.input, alias);
        }
    holdRoutes (autoRouteHolder, wanted);
}

void NetMIDIDeviceBase::createVirtualPortRoutes()
{
    const auto own = findOwnAliases();
    if (own.input == nullptr || own.output == nullptr)
        return;

    const auto portName = getVirtualPortBaseName();
    if (! ZMIDIFactory::instance()->hasPortName (portName)
        && ! DeviceVirtualPorts::instance().addPortPair (portName, false))
        return;

    auto* virtualInput = findVirtualPortAlias (true, true);
    auto* virtualOutput = findVirtualPortAlias (false, true);
    if (virtualInput != nullptr && virtualOutput != nullptr)
        holdRoutes (virtualRouteHolder, { { own.input, virtualOutput }, { virtualInput, own.output } });
}

void NetMIDIDeviceBase::removeVirtualPortRoutes()
{
    holdRoutes (virtualRouteHolder, {});
    if (! isConnecting())
        removeVirtualPort (getRemote().getVisibleName(), getVirtualPortBaseName());
}

void NetMIDIDeviceBase::removeVirtualPort (const BString& oldVisibleName, const BString& portName)
{
    if (factory == nullptr || factory->hasOtherExposedDevice (*this, oldVisibleName))
        return;
    if (callListeners ([&] (Listener& listener)
                       { return listener.mayRemoveVirtualPort (oldVisibleName, *this); }))
        DeviceVirtualPorts::instance().removePortPair (portName);
}

} // namespace Tr
