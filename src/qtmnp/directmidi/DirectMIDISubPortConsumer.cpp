#include "qtmnp/directmidi/DirectMIDISubPortConsumer.h"

#include "foundation/ErrorMessageCallback.h"
#include "foundation/Singleton.h"
#include "midi/ports/TypeCodes.h"
#include "qtmnp/directmidi/NetMIDISubPortPersistence.h"

#include <algorithm>

namespace Tr
{

using Tarv::BString;

static constinit Tarv::Singleton<DirectMIDISubPortConsumer> theConsumer{ "DirectMIDISubPortConsumer" };

namespace
{

bool isRemembered (const QTMNP_SubPort_Info& port)
{
    const auto* persistence = NetMIDISubPortPersistence::getExisting();
    return persistence != nullptr && persistence->isRemembered (port);
}

// Whether the port is to be opened as soon as that is possible.
bool isExpected (const QTMNP_SubPort& subPort)
{
    const auto now = subPort.getStatus();
    return (now.requested & ~now.open) != 0 || isRemembered (subPort.getInfo());
}

// Whether the port is open or being opened; with `includePending`, also whether it is expected.
bool isInUse (const QTMNP_SubPort_Info& port, bool includePending)
{
    const auto subPort = port.findSubPort();
    if (subPort != nullptr && subPort->getStatus().phase != QTMNP_SubPort::Status::disconnected)
        return true;
    return includePending && (subPort != nullptr ? isExpected (*subPort) : isRemembered (port));
}

} // namespace

DirectMIDISubPortConsumer* DirectMIDISubPortConsumer::instance()
{
    return theConsumer.get();
}

DirectMIDISubPortConsumer* DirectMIDISubPortConsumer::getExisting()
{
    return theConsumer.getExisting();
}

DirectMIDISubPortConsumer::DirectMIDISubPortConsumer()
{
    namingMode = 1;
}

DirectMIDISubPortConsumer::~DirectMIDISubPortConsumer()
{
    theConsumer.deleted (this);
    shutDown();
}

int32_t DirectMIDISubPortConsumer::typeCode() const
{
    return TypeCode::SPDM;
}

BString DirectMIDISubPortConsumer::typeName (bool isInput) const
{
    return isInput ? "NetDirectMIDI IN" : "NetDirectMIDI OUT";
}

BString DirectMIDISubPortConsumer::makePortName (QTMNP_SubPort& subPort, const BString& proposal)
{
    auto name = proposal;
    listeners.callNewestFirst (
        [&] (Listener& told)
        {
            told.adjustPortName (subPort, name);
            return ! name.isEmpty();
        });
    return name;
}

bool DirectMIDISubPortConsumer::mayCreateVirtualPorts (QTMNP_SubPort& subPort, const BString& name)
{
    bool isAllowed = true;
    listeners.callNewestFirst ([&] (Listener& told)
                               { isAllowed &= told.mayCreateVirtualPorts (subPort, name); });
    return isAllowed;
}

void DirectMIDISubPortConsumer::subPortConnected (QTMNP_SubPort& subPort)
{
    AbstractSubPortMIDIFactory::subPortConnected (subPort);
    listeners.callNewestFirst ([&] (Listener& told) { told.subPortConnected (subPort); });

    const auto now = subPort.getStatus();
    const auto host = subPort.getHost(), name = subPort.getName();
    if (now.phase != QTMNP_SubPort::Status::connected)
    {
        if (isExpected (subPort)) // It has gone again.
            Tarv::logWarning ("Direct MIDI pending: %s|%s", host.c_str(), name.c_str());
    }
    else if (now.open == now.requested)
        Tarv::logWarning ("Direct MIDI connected: %s|%s", host.c_str(), name.c_str());
    else
        Tarv::logWarning ("Direct MIDI partially connected for %s%s: %s|%s",
                          (now.open & QTMNP_SubPort_In) != 0 ? "INPUT" : "",
                          (now.open & QTMNP_SubPort_Out) != 0 ? "OUTPUT" : "", host.c_str(), name.c_str());
}

void DirectMIDISubPortConsumer::subPortDisconnected (QTMNP_SubPort& subPort, int reason)
{
    AbstractSubPortMIDIFactory::subPortDisconnected (subPort, reason);
    listeners.callNewestFirst ([&] (Listener& told) { told.subPortDisconnected (subPort, reason); });

    const int shown =
        reason == QTMNP_SubPort_Success && isExpected (subPort) ? QTMNP_SubPort_PortVanished : reason;
    Tarv::logWarning ("Direct MIDI disconnected (%s): %s|%s", QTMNP_SubPort::reasonName (shown).c_str(),
                      subPort.getHost().c_str(), subPort.getName().c_str());
}

void DirectMIDISubPortConsumer::closeRemotePort (const QTMNP_SubPort_Info& port)
{
    if (const auto subPort = port.findSubPort())
        subPort->close (QTMNP_SubPort_ClosedByUser);
    else
        subPortDisconnected (*std::make_shared<QTMNP_SubPort> (port), QTMNP_SubPort_ClosedByUser);
}

// The name of a virtual port may have been cut, so its holder counts as well as the port that it spells.
bool DirectMIDISubPortConsumer::isKnownPortName (const BString& text, bool includePending) const
{
    auto ports = virtualPorts.findHolders (text);
    const int colon = text.indexOf (":");
    QTMNP_SubPort_Info spelled;
    spelled.type = QTMNP_SubPort_DirectMIDI;
    spelled.host = colon < 0 ? text : text.substring (0, colon);
    spelled.name = colon < 0 ? BString() : text.substring (colon + 1);
    ports.push_back (spelled);
    return std::any_of (ports.begin(), ports.end(),
                        [=] (const auto& port) { return isInUse (port, includePending); });
}

std::vector<MidiManagerDev*>
DirectMIDISubPortConsumer::collectPortDevices (const TCP_MIDI_Transceiver& peer) const
{
    auto entries = virtualPorts.findVirtualPorts (peer.getRemoteIdentity().knownName());
    peer.forEachSubPort (QTMNP_SubPort_DirectMIDI, false,
                         [&] (QTMNP_SubPort& subPort)
                         {
                             for (const bool isInput : { true, false })
                                 if (auto* entry = findPort (subPort, isInput))
                                     entries.push_back (entry);
                         });
    return entries;
}

} // namespace Tr
