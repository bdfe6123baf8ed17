#include "foundation/ErrorMessageCallback.h"
#include "midi/ports/MidiManager.h"
#include "midi/ports/TypeCodes.h"
#include "midi/routing/AutomaticRoutes.h"
#include "midi/routing/MIDIAliasManager.h"
#include "midi/routing/MIDIRouter.h"
#include "midi/virtual/DeviceVirtualPorts.h"
#include "midi/virtual/ZMIDIFactory.h"
#include "qtmnp/hub/NetMidiDev.h"
#include "qtmnp/hub/NetMidiManagerImpl.h"

// How a device gets its virtual ports and the routes to them.

namespace Tr
{

using Tarv::BString;

namespace
{

constexpr double longestSetup = 15; // seconds

double now()
{
    return TCP_MIDI_Transceiver::clock.load()();
}

} // namespace

BString NetMidiDev::getVirtualPortName() const
{
    const std::lock_guard hold (lock);
    return virtualPortName;
}

void NetMidiDev::setVirtualPortName (const BString& name)
{
    const std::lock_guard hold (lock);
    virtualPortName = name;
}

bool NetMidiDev::addVirtualPorts()
{
    const auto name = getVirtualPortName();
    if (name.isEmpty())
        return false;
    if (! ZMIDIFactory::instance()->hasPortName (name))
    {
        Tarv::logInfo ("BNetMIDI'%s': adding virtual port '%s'", name.c_str(),
                       getPeer().identity.name.c_str());
        if (! DeviceVirtualPorts::instance().addPortPair (name, true))
        {
            setVirtualPortName ({});
            return false;
        }
    }

    auto* midiManager = MidiManager::instance();
    midiManager->refreshDeviceList (false);
    for (const bool isInput : { true, false })
    {
        const auto portName = ZMIDIFactory::makePortName (isInput, name);
        const int index = isInput ? midiManager->findOrAddInput (portName, TypeCode::ZMID, true)
                                  : midiManager->findOrAddOutput (portName, TypeCode::ZMID, true);
        if (auto* entry = midiManager->getDevice (index, isInput))
            entry->quiet = true;
    }
    return true;
}

NetMidiDev::Entries NetMidiDev::findVirtualPorts() const
{
    auto* midiManager = MidiManager::getExisting();
    const auto name = getVirtualPortName();
    if (midiManager == nullptr || name.isEmpty())
        return {};
    const auto find = [&] (bool isInput)
    {
        const auto portName = ZMIDIFactory::makePortName (isInput, name);
        return midiManager->getDevice (midiManager->findDeviceIndex (portName, isInput, TypeCode::ZMID),
                                       isInput);
    };
    return { find (true), find (false) };
}

// --- Setup --------------------------------------------------------------------------------------------

void NetMidiDev::startSetup()
{
    setupStart = now();
    if (auto* midiManager = MidiManager::getExisting())
        midiManager->listListeners.add (this);
    refreshTimer.start();
}

void NetMidiDev::endSetup()
{
    if (auto* midiManager = MidiManager::getExisting())
        midiManager->listListeners.remove (this);
    refreshTimer.stop();
}

void NetMidiDev::listChanged()
{
    refreshTimer.start();
}

void NetMidiDev::onTimer (Tarv::BTimer*)
{
    const auto self = weak_from_this().lock();
    if (self == nullptr)
        return;
    if (! isActive() || setupPorts())
        endSetup();
    else if (now() - setupStart >= longestSetup)
        giveUp();
}

// True when there is nothing left to do.
bool NetMidiDev::setupPorts()
{
    auto* midiManager = MidiManager::getExisting();
    if (midiManager == nullptr || midiManager->isStopped())
    {
        setupStart = now(); // That is not the fault of the session.
        return false;
    }

    const auto own = findOwnPorts();
    if (! own)
        return false;
    own.input->quiet = own.output->quiet = true;

    // Without virtual ports the session lives on with the two others.
    return ! addVirtualPorts() || ! manager.isCreatingRoutes() || addRoutes();
}

void NetMidiDev::giveUp()
{
    const auto peer = getPeer();
    Tarv::logError ("BNetMIDIDev: cannot connect to client '%s' (MIDI setup).\n"
                    "If this problem persists, you may need to restart %s",
                    peer.identity.name.c_str(), "Tarv Network");
    endSetup();
    closePorts();
    if (const auto session = getNewestSession())
        session->onError (BString ("MIDI setup error") + sideSuffix (peer.kind));
}

// --- Routes -------------------------------------------------------------------------------------------

bool NetMidiDev::addRoutes()
{
    const auto own = findOwnPorts();
    if (! own)
        return false;

    auto* midiManager = MidiManager::instance();
    auto* aliases = MIDIAliasManager::instance();
    const MIDIAliasManager::Update aliasUpdate;
    const MIDIRouter::Update routeUpdate;
    const auto findVirtual = [&, name = getVirtualPortName()] (bool isInput)
    {
        return aliases->findAlias (ZMIDIFactory::makePortName (isInput, name),
                                   isInput ? MIDIAlias::input : MIDIAlias::output, true);
    };
    const bool fromPeer =
        addRoute (midiManager->getDeviceAlias (own.input->index, true), findVirtual (false));
    const bool toPeer = addRoute (findVirtual (true), midiManager->getDeviceAlias (own.output->index, false));
    return fromPeer && toPeer;
}

bool NetMidiDev::addRoute (MIDIAlias* from, MIDIAlias* to)
{
    const auto peer = getPeer().identity.name;
    const auto nameOf = [] (const MIDIAlias* alias)
    { return alias == nullptr ? BString() : alias->getName(); };
    bool isNew = false;
    const auto* route = holdRoute (from, to, this, &isNew);
    if (route == nullptr)
    {
        Tarv::logError ("BNetMIDI'%s': ERROR adding route from '%s' to '%s'", peer.c_str(),
                        nameOf (from).c_str(), nameOf (to).c_str());
        return false;
    }
    if (isNew)
        Tarv::logInfo ("BNetMIDI'%s': added route: %s", peer.c_str(), route->toString().c_str());
    return true;
}

bool NetMidiDev::removeRoutes()
{
    auto* router = MIDIRouter::getExisting();
    if (router == nullptr)
        return false;

    const auto peer = getPeer().identity.name;
    bool removed = false;
    const MIDIAliasManager::Update aliasUpdate;
    const MIDIRouter::Update routeUpdate;
    for (int i = 0; auto* route = router->getRoute (i); ++i)
    {
        const auto text = route->toString();
        const auto result = releaseRoute (*route, this);
        if (result == ReleasedRoute::removed)
            Tarv::logInfo ("BNetMIDI'%s': removed route: %s", peer.c_str(), text.c_str());
        else if (result == ReleasedRoute::kept)
            Tarv::logInfo ("BNetMIDI'%s': changed to normal route: %s", peer.c_str(), text.c_str());
        removed |= result == ReleasedRoute::removed;
    }
    return removed;
}

} // namespace Tr
