#include "qtmnp/hub/NetMidiDev.h"

#include "foundation/Clock.h"
#include "foundation/ErrorMessageCallback.h"
#include "midi/ports/MidiManager.h"
#include "midi/ports/TypeCodes.h"
#include "qtmnp/hub/NetMidiDevPorts.h"
#include "qtmnp/hub/NetMidiManagerImpl.h"

#include <algorithm>

namespace Tr
{

using Tarv::BString;

namespace
{

std::atomic<int> devicesMade{ 0 };

} // namespace

NetMidiDev::NetMidiDev (NetMidiManagerImpl& owner, const Peer& firstPeer) :
    number (devicesMade++),
    manager (owner),
    lastPeer (firstPeer),
    refreshTimer (NetMidiManagerImpl::deviceThread, this, 1000, true, "NetMidiDev RefreshTimer")
{
    refreshTimer.firstDelay = 10;
}

NetMidiDev::~NetMidiDev()
{
    endSetup();
    refreshTimer.stopAndWait();
    closePorts();
}

BString NetMidiDev::numberText() const
{
    return BString::format ("%05d", number);
}

BString NetMidiDev::portId() const
{
    return "NetMidi:" + numberText();
}

// --- Sessions -----------------------------------------------------------------------------------------

void NetMidiDev::join (const std::shared_ptr<TCP_MIDI_Transceiver>& session, const Peer& peer)
{
    const std::lock_guard hold (lock);
    links.push_back ({ session.get(), session, peer });
    lastPeer = peer;
}

NetMidiDev::Leaving NetMidiDev::leave (TCP_MIDI_Transceiver& session, const End& end)
{
    const auto isOfSession = [&] (const Link& link) { return link.key == &session; };
    endNotes(); // While the device is active, its ports are there to hear it.
    {
        const std::lock_guard hold (lock);
        if (std::erase_if (links, isOfSession) == 0)
            return Leaving::neverJoined;
        if (links.empty())
        {
            lastEnd = end;
            return Leaving::wasLast;
        }
        lastPeer = links.back().peer;
    }
    if (const auto next = getNewestSession())
        next->linkFromPort();

    const auto remaining = getPeer().identity;
    Tarv::logInfo ("BNetMIDIServer: secondary connection to '%s' (%s): %s", end.peer.identity.name.c_str(),
                   end.peer.identity.address.toIPString (0).c_str(), end.reason.c_str());
    Tarv::logInfo ("BNetMIDIServer: primary connection to '%s' (%s) remains active", remaining.name.c_str(),
                   remaining.address.toIPString (0).c_str());
    return Leaving::othersRemain;
}

std::shared_ptr<TCP_MIDI_Transceiver> NetMidiDev::getNewestSession() const
{
    const std::lock_guard hold (lock);
    return links.empty() ? nullptr : links.back().session.lock();
}

bool NetMidiDev::isActive() const
{
    const std::lock_guard hold (lock);
    return ! links.empty();
}

NetMidiDev::Peer NetMidiDev::getPeer() const
{
    const std::lock_guard hold (lock);
    return lastPeer;
}

std::optional<NetMidiDev::End> NetMidiDev::takeEnd()
{
    std::optional<End> taken;
    const std::lock_guard hold (lock);
    taken.swap (lastEnd);
    return taken;
}

// --- MIDI ---------------------------------------------------------------------------------------------

void NetMidiDev::endNotes()
{
    inputs.callOldestFirst ([] (NetMidiDevInput& input) { input.endNotes(); });
}

void NetMidiDev::sendMidi (const uint8_t* bytes, int length)
{
    const auto time = Tarv::steadyMicroseconds();
    inputs.callOldestFirst (
        [&] (NetMidiDevInput& input)
        {
            MIDIMessage message (bytes, length, time);
            input.inject (message);
        });
}

// --- Ports --------------------------------------------------------------------------------------------

void NetMidiDev::addPort (MidiDeviceBase& port)
{
    const std::lock_guard hold (lock);
    openPorts.emplace_back (&port, port.weak_from_this());
}

void NetMidiDev::removePort (MidiDeviceBase* port)
{
    const std::lock_guard hold (lock);
    std::erase_if (openPorts, [port] (const auto& open) { return open.first == port; });
}

void NetMidiDev::closePorts()
{
    std::vector<std::shared_ptr<MidiDeviceBase>> ports;
    {
        const std::lock_guard hold (lock);
        for (auto open = openPorts.rbegin(); open != openPorts.rend(); ++open)
            ports.push_back (open->second.lock());
    }
    for (const auto& port : ports)
        if (port != nullptr)
            port->close();
}

bool NetMidiDev::Entries::areBothPresent() const
{
    return *this && input->isPresent() && output->isPresent();
}

bool NetMidiDev::Entries::isAnyPresent() const
{
    return (input != nullptr && input->isPresent()) || (output != nullptr && output->isPresent());
}

NetMidiDev::Entries NetMidiDev::findOwnPorts() const
{
    auto* midiManager = MidiManager::getExisting();
    if (midiManager == nullptr)
        return {};

    midiManager->refreshDeviceList (false);
    const auto id = portId();
    const auto find = [&] (bool isInput) -> MidiManagerDev*
    {
        for (int i = midiManager->countDevices (isInput) - 1; i >= 0; --i)
            if (auto* entry = midiManager->getDevice (i, isInput);
                entry != nullptr && entry->typeCode() == TypeCode::NCTQ && entry->matchesPortId (id))
                return entry;
        return nullptr;
    };
    return { find (true), find (false) };
}

} // namespace Tr
