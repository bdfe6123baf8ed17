#include "transports/rtpmidi/RtpMidiClientFactory.h"

#include "foundation/ErrorMessageCallback.h"
#include "foundation/Singleton.h"
#include "foundation/net/LocalInterfaces.h"
#include "midi/ports/TypeCodes.h"
#include "transports/rtpmidi/RtpMidiClientDevice.h"
#include "transports/rtpmidi/RtpMidiHostFactory.h"
#include "transports/rtpmidi/UdpPortPair.h"

namespace Tr
{

using Tarv::BString;

static constinit Tarv::Singleton<RtpMidiClientFactory> theClients{ "RtpMidiClientFactory" };

RtpMidiClientFactory* RtpMidiClientFactory::getInstance()
{
    return theClients.get();
}

RtpMidiClientFactory* RtpMidiClientFactory::getExisting()
{
    return theClients.getExisting();
}

RtpMidiClientFactory::RtpMidiClientFactory() :
    ClientFamily ("RTP-MIDI", "_apple-midi._udp", "RtpMidiClientFactory", "RTP-MIDI.Clients", "rtpc", false),
    persistence (*this)
{
    defaultPort = usualControlPort;
    hasUniqueNames = true;
    persistence.tryConnectTimer.firstDelay = 3000; // PipeWire rejects a peer that it hasn't discovered yet
}

RtpMidiClientFactory::~RtpMidiClientFactory()
{
    theClients.deleted (this);
    endDiscovery();
    shutDown();
}

int32_t RtpMidiClientFactory::typeCode() const
{
    return TypeCode::RMDC;
}

BString RtpMidiClientFactory::typeName (bool isInput) const
{
    return isInput ? "RTP-MIDI Client IN" : "RTP-MIDI Client OUT";
}

std::shared_ptr<NetMIDIDeviceBase> RtpMidiClientFactory::createDevice()
{
    return std::make_shared<RtpMidiClientDevice> (*this);
}

// Asks the hosts whether they still know this computer's sessions, because some hosts recognise a session
// only by this computer's address. Without the question, it would take up to 17 seconds to notice that a
// session is lost. A host that can't be reached isn't asked, for example after a cable was pulled. It
// couldn't answer, and its session would end.
void RtpMidiClientFactory::addressesChanged (const Tarv::BList<Tarv::BNetAddress>& added,
                                             const Tarv::BList<Tarv::BNetAddress>& removed)
{
    ClientFamily::addressesChanged (added, removed);
    for (const auto& device : getDevices())
        if (Tarv::isInOwnNetwork (device->getPeerAddress()))
            static_cast<RtpMidiClientDevice&> (*device).askHost();
}

NetMIDIFactoryBase* RtpMidiClientFactory::findHosts() const
{
    return RtpMidiHostFactory::getExisting();
}

//--- Discovery

bool RtpMidiClientFactory::readService (const MDNSServiceDescriptor& service,
                                        NetMIDIDeviceIdentity& found) const
{
    found.displayName = service.name;
    if (const auto info = service.txtValue ("TarvInfo"); ! info.isEmpty())
        found.properties["TarvInfo"] = info;
    return ! service.name.isEmpty();
}

void RtpMidiClientFactory::logService (const char* event, const MDNSServiceDescriptor& service) const
{
    Tarv::logInfo ("RTP-MIDI: RtpMidiClientFactory: %s: %s", event, service.toString().c_str());
}

} // namespace Tr
