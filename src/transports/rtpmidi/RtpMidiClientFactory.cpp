#include "transports/rtpmidi/RtpMidiClientFactory.h"

#include "foundation/CommandTable.h"
#include "foundation/ErrorMessageCallback.h"
#include "foundation/Singleton.h"
#include "foundation/net/BHostName.h"
#include "midi/ports/TypeCodes.h"
#include "transports/common/PeerSessions.h"
#include "transports/rtpmidi/RtpMidiHostFactory.h"

namespace Tr
{

using Tarv::BString;

static constexpr auto serviceType = "_apple-midi._udp";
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
    RtpMidiFactoryBase ("RtpMidiClientFactory", "RTP-MIDI.Clients", byNameOrAddress, "rtpc"),
    localEndpointName (Tarv::getLocalHostName()),
    settleTimer (this, 5000, true, "RtpMidi settle"),
    persistence (*this)
{
    defaultPort = 5004;
}

RtpMidiClientFactory::~RtpMidiClientFactory()
{
    theClients.deleted (this);
    if (auto* const mdns = MDNS::getExisting())
        mdns->removeListener (this);
    settleTimer.stopAndWait();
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

BString RtpMidiClientFactory::getLocalEndpointName() const
{
    const std::lock_guard hold (lock);
    return localEndpointName;
}

// Look-ups compare the name that is shown, so both change.
void RtpMidiClientFactory::setLocalEndpointName (const BString& name)
{
    {
        const std::lock_guard hold (lock);
        if (name == localEndpointName)
            return;
        localEndpointName = name;
        for (const auto& device : getDevices())
            device->local.name = device->local.displayName = name;
    }
    notifyChanged (false);
}

bool RtpMidiClientFactory::Persistence::shouldAutoConnectTo (NetMIDIDeviceBase& device)
{
    const auto counterpart = findSessionOfPeer (*RtpMidiHostFactory::getInstance(), device);
    if (counterpart == nullptr || ! counterpart->isConnected())
        return true;
    Tarv::logInfo (
        "RTP-MIDI: shouldAutoConnectTo: do not auto-connect to %s: counterpart %s is already connected",
        device.describe().c_str(), counterpart->describe().c_str());
    return false;
}

//--- Discovery

void RtpMidiClientFactory::setDiscoveryEnabled (bool on)
{
    switchAndRestart ("Discovery", on, true, "RTP-MIDI: mDNS discovery ");
}

void RtpMidiClientFactory::startImpl()
{
    if (isDiscoveryEnabled())
    {
        auto* const mdns = MDNS::getInstance();
        mdns->isIPv6Enabled = true;
        mdns->startBrowsing (serviceType);
        mdns->addListener (this);
        Tarv::logInfo ("RTP-MIDI: mDNS discovery started");
    }
    started = true;
    settleTimer.start();
    persistence.start();
}

void RtpMidiClientFactory::stopImpl()
{
    started = false;
    settleTimer.stop();
    auto* const mdns = MDNS::getExisting();
    if (mdns == nullptr)
        return;
    if (isDiscoveryEnabled())
        Tarv::logInfo ("RTP-MIDI: mDNS discovery stopped");
    mdns->removeListener (this);
    mdns->stopBrowsing (serviceType);
    for (const auto& device : getDevices())
        if (! device->deleted && ! device->manual)
            reportAbsent (*device);
}

void RtpMidiClientFactory::onTimer (Tarv::BTimer* timer)
{
    if (timer == &settleTimer)
        finishDiscoveryRound (false);
    else
        RtpMidiFactoryBase::onTimer (timer);
}

void RtpMidiClientFactory::reportAbsent (NetMIDIDeviceBase& device)
{
    const auto wasPresent = device.present && ! device.deleted;
    device.reportPresence (false);
    if (auto* const hosts = RtpMidiHostFactory::getExisting())
        if (const auto counterpart = findSessionOfPeer (*hosts, device))
            counterpart->reportPresence (false);
    if (wasPresent)
        notifyDeviceAdded (device, true);
}

void RtpMidiClientFactory::serviceDiscovered (MDNS& mdns, const MDNSServiceDescriptor& service)
{
    serviceChanged (mdns, service);
}

void RtpMidiClientFactory::serviceChanged (MDNS& mdns, const MDNSServiceDescriptor& service)
{
    NetMIDIDeviceIdentity found, own;
    if (service.serviceType != serviceType || service.name.isEmpty()
        || ! service.resolveAddresses (found.addresses, mdns.isIPv6Enabled))
        return;
    Tarv::logInfo ("RTP-MIDI: RtpMidiClientFactory: update/add mDNS client: %s", service.toString().c_str());
    found.name = found.displayName = service.name;
    found.hostName = service.hostName;
    if (const auto info = service.txtValue ("TarvInfo"); ! info.isEmpty())
        found.properties["TarvInfo"] = info;
    own.name = own.displayName = getLocalEndpointName();
    if (const auto moved = findMovedDevice (found))
        moved->setAddresses (found.addresses);
    updateDiscoveredDevice (true, found, own, true);
    finishDiscoveryRound (false);
}

// The same peer at another port.
NetMIDIFactoryBase::Device RtpMidiClientFactory::findMovedDevice (const NetMIDIDeviceIdentity& found) const
{
    for (const auto& device : getDevices())
    {
        const auto remote = device->getRemote();
        if (! device->deleted && ! device->manual && remote.getPlainName() == found.name
            && remote.hostName == found.hostName && ! remote.sharesAddress (found.addresses))
            return device;
    }
    return nullptr;
}

void RtpMidiClientFactory::serviceVanished (MDNS&, const MDNSServiceDescriptor& service)
{
    if (service.serviceType != serviceType)
        return;
    if (const auto device = findDeviceForService (service))
        reportAbsent (*device);
    else
        Tarv::logInfo ("RTP-MIDI: RtpMidiClientFactory: mDNS client not found: %s",
                       service.toString().c_str());
    finishDiscoveryRound (false);
}

NetMIDIFactoryBase::Device
RtpMidiClientFactory::findDeviceForService (const MDNSServiceDescriptor& service) const
{
    Tarv::BList<Tarv::BNetAddress> addresses;
    if (! service.resolveAddresses (addresses, true))
        return findDeviceByName (service.name, {});
    for (const auto& device : getDevices())
    {
        const auto remote = device->getRemote();
        if (! device->deleted && remote.getPlainName() == service.name && remote.sharesAddress (addresses))
            return device;
    }
    return nullptr;
}

//--- Commands

void RtpMidiClientFactory::handleMasterCommand (Tarv::BStringList& arguments)
{
    RtpMidiFactoryBase::handleMasterCommand (arguments);
    Tarv::runCommands (arguments, { { commandPrefix + "EnableDiscovery",
                                      {},
                                      "RTP-MIDI Client: looks for devices",
                                      [this] (const auto&) { setDiscoveryEnabled (true); } },
                                    { commandPrefix + "DisableDiscovery",
                                      {},
                                      "RTP-MIDI Client: no longer looks for devices",
                                      [this] (const auto&) { setDiscoveryEnabled (false); } } });
}

} // namespace Tr
