#include "qtmnp/directmidi/DirectMIDISubPortConsumer.h"

#include "foundation/ErrorMessageCallback.h"
#include "foundation/Singleton.h"
#include "midi/ports/TypeCodes.h"
#include "qtmnp/directmidi/NetMIDISubPortPersistence.h"
#include "qtmnp/hub/NetMidiManagerImpl.h"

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

// Remembered ports are opened again as soon as their peer is connected.
bool DirectMIDISubPortConsumer::isExpectedBack (const RemoteSubPort& port) const
{
    const auto* hub = NetMidiManagerImpl::getExisting();
    return isRemembered (port.getInfo())
           && (hub == nullptr || hub->isDeviceActive (port.peer)
               || hub->findLink (port.peer) != PeerPort::Link::over);
}

void DirectMIDISubPortConsumer::subPortConnected (QTMNP_SubPort& subPort)
{
    AbstractSubPortMIDIFactory::subPortConnected (subPort);

    const auto now = subPort.getStatus();
    const auto host = subPort.getHost(), name = subPort.getName();
    if (now.phase != QTMNP_SubPort::Status::connected)
    {
        if (isExpected (subPort)) // closed again meanwhile, but will be reopened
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

    const int shown =
        reason == QTMNP_SubPort_Success && isExpected (subPort) ? QTMNP_SubPort_PortVanished : reason;
    Tarv::logWarning ("Direct MIDI disconnected (%s): %s|%s", QTMNP_SubPort::reasonName (shown).c_str(),
                      subPort.getHost().c_str(), subPort.getName().c_str());
}

void DirectMIDISubPortConsumer::closeRemotePort (const QTMNP_SubPort_Info& port)
{
    const auto subPort = port.findSubPort();
    const auto now = subPort != nullptr ? subPort->getStatus() : QTMNP_SubPort::Status();
    const bool isInUse = now.phase != QTMNP_SubPort::Status::disconnected || now.requested != 0;
    if (subPort != nullptr)
        subPort->close (QTMNP_SubPort_ClosedByUser);
    if (! isInUse) // otherwise close() has reported this already
        subPortDisconnected (subPort != nullptr ? *subPort : *std::make_shared<QTMNP_SubPort> (port),
                             QTMNP_SubPort_ClosedByUser);
}

std::vector<MidiManagerDev*>
DirectMIDISubPortConsumer::collectPortDevices (const TCP_MIDI_Transceiver& peer) const
{
    std::vector<MidiManagerDev*> entries;
    const auto key = peer.getRemoteIdentity().peer;
    for (const auto& port : getRemotePorts())
        if (port->peer == key)
        {
            const auto [input, output] = port->peerPort.findVirtualPorts();
            entries.insert (entries.end(), { input, output });
        }
    std::erase (entries, nullptr);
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
