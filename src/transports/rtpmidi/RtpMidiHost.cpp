#include "transports/rtpmidi/RtpMidiHost.h"

#include "foundation/ErrorMessageCallback.h"
#include "transports/rtpmidi/RtpMidiHostDevice.h"
#include "transports/rtpmidi/RtpMidiHostFactory.h"

// An endpoint's name, its start and end, and its announcement. What it receives: RtpMidiHostReceiving.cpp
namespace Tr
{

using Tarv::BNetAddress;
using Tarv::BSocketUDP;
using Tarv::BString;

RtpMidiHost::RtpMidiHost (RtpMidiHostFactory& ownFamily, const BString& hostName) :
    SessionHost ("RTP-MIDI", "_apple-midi._udp", hostName),
    ports (*this),
    family (ownFamily)
{
}

RtpMidiHost::~RtpMidiHost()
{
    setExposed (false);
    ports.close (true);
}

void RtpMidiHost::nameChanged()
{
    family.onHostChanged (*this);
}

bool RtpMidiHost::isDiscoverable() const
{
    return family.isDiscoverable();
}

void RtpMidiHost::describe (MDNSServiceDescriptor& service)
{
    service.name = toServiceName (getName());
    service.txt["TarvInfo"] = "tarvnet";
}

//--- Running

int RtpMidiHost::openPorts()
{
    const auto ownName = getName();
    if (! ports.open (family.settingsSection, ownName, usualControlPort, "RTP-MIDI UDP Host"))
    {
        Tarv::logWarning ("RTP-MIDI: Host '%s': cannot bind two consecutive UDP ports.", ownName.c_str());
        return 0;
    }
    const int first = ports.getControlPort();
    Tarv::logInfo ("RTP-MIDI: Host '%s': started, listening on UDP ports %d/%d.", ownName.c_str(), first,
                   first + 1);
    return first;
}

void RtpMidiHost::closePorts()
{
    ports.close (false);
}

bool RtpMidiHost::sendDatagram (const BNetAddress& to, std::span<const uint8_t> datagram, bool onDataPort)
{
    return ports.send (to, datagram, onDataPort);
}

bool RtpMidiHost::send (const BNetAddress& to, std::span<const uint8_t> datagram, bool onDataPort)
{
    return getPort() != 0 && sendDatagram (to, datagram, onDataPort);
}

void RtpMidiHost::dataReceived (BSocketUDP* socket, const uint8_t* data, int length, const BNetAddress& from)
{
    if (getPort() != 0)
        handleDatagram ({ data, static_cast<size_t> (length) }, from, ports.isDataSocket (socket));
}

void RtpMidiHost::unbind (RtpMidiHostDevice& session)
{
    Tarv::logInfo (session.isWanted()
                       ? "RTP-MIDI: Host device '%s' removed: pending -> remove addresses, set non-existant"
                       : "RTP-MIDI: Host device '%s': set deleted",
                   session.getVisibleName().c_str());
    ports.forget (session.getPeerAddress());
    SessionHost::unbind (session);
}

} // namespace Tr
