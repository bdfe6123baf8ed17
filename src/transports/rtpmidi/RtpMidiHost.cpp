#include "transports/rtpmidi/RtpMidiHost.h"

#include "foundation/ErrorMessageCallback.h"
#include "transports/rtpmidi/RtpMidiHostDevice.h"
#include "transports/rtpmidi/RtpMidiHostFactory.h"

#include <chrono>
#include <thread>

// An endpoint's name, its start and end, and its announcement. What it receives: RtpMidiHostReceiving.cpp
namespace Tr
{

using Tarv::BNetAddress;
using Tarv::BSocketUDP;
using Tarv::BString;

static constexpr auto serviceType = "_apple-midi._udp";

RtpMidiHost::RtpMidiHost (RtpMidiHostFactory& ownFamily, const BString& hostName) :
    family (ownFamily),
    name (hostName),
    ports (*this)
{
}

RtpMidiHost::~RtpMidiHost()
{
    setExposed (false);
    ports.close (true);
}

BString RtpMidiHost::getName() const
{
    const std::lock_guard hold (lock);
    return name;
}

void RtpMidiHost::setName (const BString& newName)
{
    if (getName() == newName)
        return;
    const bool wasExposed = exposed;
    setExposed (false);
    {
        const std::lock_guard hold (lock);
        name = newName;
    }
    family.onHostChanged (*this);
    if (wasExposed)
        setExposed (true);
}

//--- Running

int RtpMidiHost::openSockets()
{
    constexpr int usualPort = 5004;
    return ports.open (family.settingsSection, getName(), usualPort, "RTP-MIDI UDP Host")
               ? ports.getControlPort()
               : 0;
}

bool RtpMidiHost::start()
{
    if (port != 0)
        return true;
    port = openSockets();
    if (port == 0)
    {
        Tarv::logWarning ("RTP-MIDI: Host '%s': cannot bind two consecutive UDP ports.", getName().c_str());
        return false;
    }
    Tarv::logInfo ("RTP-MIDI: Host '%s': started, listening on UDP ports %d/%d.", getName().c_str(),
                   port.load(), port + 1);
    return true;
}

void RtpMidiHost::stop (uint32_t reason)
{
    const auto sessions = bindings.getSessions();
    for (const auto& session : sessions)
        if (! session->deleted)
            session->disconnect (false, reason, {});
    setExposed (false);
    if (port.exchange (0) == 0)
        return;
    if (! sessions.empty())
        std::this_thread::sleep_for (std::chrono::milliseconds (20)); // for the last datagrams
    for (const auto& session : sessions)
        session->stopWaiting();
    ports.close (false);
    Tarv::logInfo ("RTP-MIDI: Host '%s': stopped.", getName().c_str());
}

void RtpMidiHost::setExposed (bool on)
{
    const auto ownName = getName();
    if (on && port != 0 && family.isDiscoverable())
    {
        auto* const mdns = MDNS::getInstance();
        mdns->addListener (this); // It runs while somebody listens.
        MDNSServiceDescriptor service (toServiceName (ownName), serviceType, port);
        service.txt["TarvInfo"] = "tarvnet";
        mdns->publishService (service);
        exposed = true;
        Tarv::logInfo ("RTP-MIDI: Host '%s': exposed on mDNS (ServiceName=%s, Port=%d)", ownName.c_str(),
                       service.name.c_str(), port.load());
    }
    else if (exposed.exchange (false))
        if (auto* const mdns = MDNS::getExisting())
        {
            if (mdns->unpublishService (port, serviceType))
                Tarv::logInfo ("RTP-MIDI: Host '%s': not exposed on mDNS anymore", ownName.c_str());
            mdns->removeListener (this);
        }
}

bool RtpMidiHost::sendDatagram (const BNetAddress& to, std::span<const uint8_t> datagram, bool onDataPort)
{
    return ports.send (to, datagram, onDataPort);
}

bool RtpMidiHost::send (const BNetAddress& to, std::span<const uint8_t> datagram, bool onDataPort)
{
    return port != 0 && sendDatagram (to, datagram, onDataPort);
}

void RtpMidiHost::dataReceived (BSocketUDP* socket, const uint8_t* data, int length, const BNetAddress& from)
{
    if (port != 0)
        handleDatagram ({ data, static_cast<size_t> (length) }, from, ports.isDataSocket (socket));
}

void RtpMidiHost::socketError (BSocketUDP*, int)
{
    stop (NetMIDIDeviceBase::networkError);
}

// Remembered peers keep their session, without an address.
void RtpMidiHost::unbind (RtpMidiHostDevice& session)
{
    bindings.unbind (&session);
    if (! session.isWanted())
    {
        Tarv::logInfo ("RTP-MIDI: Host device '%s': set deleted", session.getVisibleName().c_str());
        return session.markDeleted();
    }
    Tarv::logInfo ("RTP-MIDI: Host device '%s' removed: pending -> remove addresses, set non-existant",
                   session.getVisibleName().c_str());
    const NetMIDIDeviceBase::ChangeBatch batch (session);
    session.setAddresses ({});
    session.reportPresence (false);
}

} // namespace Tr
