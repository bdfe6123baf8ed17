#include "transports/netmidi2/M2NetClientFactory.h"

#include "foundation/CommandTable.h"
#include "foundation/ErrorMessageCallback.h"
#include "foundation/InstanceId.h"
#include "foundation/Singleton.h"
#include "foundation/net/BHostName.h"
#include "midi/master/KsMasterBase.h"
#include "midi/ports/TypeCodes.h"
#include "transports/common/PeerSessions.h"
#include "transports/netmidi2/M2NetHostFactory.h"

#include <algorithm>

namespace Tr
{

using Tarv::BString;

namespace
{

constexpr auto serviceType = "_midi2._udp", passwordAlert = "NetMIDI2EnterPassword",
               cancelAction = "netmidi.cancel.";

constinit Tarv::Singleton<M2NetClientFactory> theClients{ "M2NetClientFactory" };

} // namespace

M2NetClientFactory* M2NetClientFactory::getInstance()
{
    return theClients.get();
}

M2NetClientFactory* M2NetClientFactory::getExisting()
{
    return theClients.getExisting();
}

M2NetClientFactory::M2NetClientFactory() :
    M2NetFactoryBase ("M2NetClientFactory", "M2Net.Clients", byInstanceId, "nm2c"),
    authentication (*this, "M2Net.ClientAuth"),
    localEndpointName (Tarv::getLocalHostName()),
    persistence (*this)
{
    Tarv::Alerts::getInstance()->addListener (this);
}

M2NetClientFactory::~M2NetClientFactory()
{
    theClients.deleted (this);
    if (auto* const mdns = MDNS::getExisting())
        mdns->removeListener (this);
    shutDown();
}

int32_t M2NetClientFactory::typeCode() const
{
    return TypeCode::M2NC;
}

BString M2NetClientFactory::typeName (bool isInput) const
{
    return isInput ? "Network MIDI 2.0 Client IN" : "Network MIDI 2.0 Client OUT";
}

std::shared_ptr<NetMIDIDeviceBase> M2NetClientFactory::createDevice()
{
    return std::make_shared<M2NetClientDevice> (*this);
}

BString M2NetClientFactory::getLocalEndpointName() const
{
    const std::lock_guard hold (lock);
    return localEndpointName;
}

// Look-ups compare the name that is shown, so both change.
void M2NetClientFactory::setLocalEndpointName (const BString& name)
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

bool M2NetClientFactory::Persistence::shouldAutoConnectTo (NetMIDIDeviceBase& device)
{
    const auto counterpart = findSessionOfPeer (*M2NetHostFactory::getInstance(), device);
    return counterpart == nullptr || ! counterpart->isConnected();
}

//--- Discovery

void M2NetClientFactory::setDiscoveryEnabled (bool on)
{
    switchAndRestart ("Discovery", on, true, "NetMIDI2: mDNS discovery ");
}

void M2NetClientFactory::startImpl()
{
    if (isDiscoveryEnabled())
    {
        auto* const mdns = MDNS::getInstance();
        mdns->isIPv6Enabled = true;
        mdns->startBrowsing (serviceType);
        mdns->addListener (this);
        Tarv::logInfo ("NetMIDI2: mDNS discovery started");
    }
    started = true;
    persistence.start();
}

void M2NetClientFactory::stopImpl()
{
    started = false;
    auto* const mdns = MDNS::getExisting();
    if (mdns == nullptr)
        return;
    if (isDiscoveryEnabled())
        Tarv::logInfo ("NetMIDI2: mDNS discovery stopped");
    mdns->removeListener (this);
    mdns->stopBrowsing (serviceType);
    for (const auto& device : getDevices())
        if (! device->deleted && ! device->manual)
            reportAbsent (*device);
}

void M2NetClientFactory::reportAbsent (NetMIDIDeviceBase& device)
{
    const auto wasPresent = device.present && ! device.deleted;
    device.reportPresence (false);
    if (auto* const hosts = M2NetHostFactory::getExisting())
        if (const auto counterpart = findSessionOfPeer (*hosts, device))
            counterpart->reportPresence (false);
    if (wasPresent)
        notifyDeviceAdded (device, true);
}

void M2NetClientFactory::serviceDiscovered (MDNS& mdns, const MDNSServiceDescriptor& service)
{
    serviceChanged (mdns, service);
}

void M2NetClientFactory::serviceChanged (MDNS& mdns, const MDNSServiceDescriptor& service)
{
    NetMIDIDeviceIdentity found, own;
    found.name = service.name;
    found.displayName = service.txtValue ("UMPEndpointName");
    found.instanceId = service.txtValue ("ProductInstanceId");
    found.hostName = service.hostName;
    if (service.serviceType != serviceType || found.displayName.isEmpty() || found.instanceId.isEmpty()
        || ! service.resolveAddresses (found.addresses, mdns.isIPv6Enabled))
        return;
    own.name = own.displayName = getLocalEndpointName();
    own.instanceId = getProductInstanceId();
    updateDiscoveredDevice (true, found, own, true);
}

void M2NetClientFactory::serviceVanished (MDNS&, const MDNSServiceDescriptor& service)
{
    if (service.serviceType != serviceType)
        return;
    if (const auto device = findDeviceForService (service))
        reportAbsent (*device);
}

NetMIDIFactoryBase::Device
M2NetClientFactory::findDeviceForService (const MDNSServiceDescriptor& service) const
{
    const auto endpoint = service.txtValue ("UMPEndpointName"), id = service.txtValue ("ProductInstanceId");
    if (! endpoint.isEmpty() && ! id.isEmpty())
        if (const auto device = findDeviceByNameAndInstanceId (endpoint, id, getLocalEndpointName()))
            return device;

    Tarv::BList<Tarv::BNetAddress> addresses;
    if (! service.resolveAddresses (addresses, true))
        return findDeviceByName (service.name, {});
    for (const auto& device : getDevices())
    {
        const auto remote = device->getRemote();
        if (! device->deleted && remote.getPlainName().equals (service.name, true)
            && remote.sharesAddress (addresses))
            return device;
    }
    return nullptr;
}

//--- Credentials

void M2NetClientFactory::showIncomingConnectionAlert()
{
    for (const auto& device : getDevices())
    {
        const auto state = static_cast<M2NetDevice&> (*device).getState();
        if (device->deleted
            || (state != M2NetDevice::PasswordAuthPending && state != M2NetDevice::UserAuthPending))
            continue;
        const auto id = device->getPersistentId();
        Tarv::Alert alert (passwordAlert);
        alert.title = "Enter Password";
        alert.text = BString::format ("The network MIDI 2.0 connection to '%s' requires a password.",
                                      device->getVisibleName().c_str());
        alert.addButton ("show.500." + id, "Enter Password", Tarv::Alert::None);
        alert.addButton (cancelAction + id, "Cancel", Tarv::Alert::None);
        alert.excludedViews.list.add ("500." + id);
        Tarv::Alerts::getInstance()->post (alert);
        return;
    }
    if (auto* const alerts = Tarv::Alerts::getExisting())
        alerts->remove (passwordAlert);
}

void M2NetClientFactory::onAlertAction (const BString& alertId, const BString& action)
{
    M2NetFactoryBase::onAlertAction (alertId, action);
    if (! action.startsWith (cancelAction))
        return;
    if (const auto device = findDeviceById (action.substring (BString (cancelAction).length())))
        device->disconnectAndForget (NetMIDIDeviceBase::refused, {});
    if (isStarted())
        alertCheckTimer.start();
}

void M2NetClientFactory::handleMasterCommand (Tarv::BStringList& arguments)
{
    M2NetFactoryBase::handleMasterCommand (arguments);

    const auto find = [this] (const BString& text)
    { return std::static_pointer_cast<M2NetClientDevice> (findDeviceForCommand (text, "dev")); };
    const auto report = [this] (const char* text)
    {
        return [message = "-" + commandPrefix + text] (const Tarv::CommandCall&)
        { KsMasterBase::reportMessage (message, 2); };
    };
    const auto reportPassword = report ("SendPassword requires 2 parameters: device name and password.");
    const auto reportUser =
        report ("SendUserPassword requires 3 parameters: <device name> <username> <password>.");
    Tarv::runCommands (arguments,
                       { { commandPrefix + "EnableDiscovery",
                           {},
                           "Network MIDI 2.0 Client: looks for devices",
                           [this] (const auto&) { setDiscoveryEnabled (true); } },
                         { commandPrefix + "DisableDiscovery",
                           {},
                           "Network MIDI 2.0 Client: no longer looks for devices",
                           [this] (const auto&) { setDiscoveryEnabled (false); } },
                         { commandPrefix + "SendPassword", "DEVICE PASSWORD",
                           "Network MIDI 2.0 Client: answers a device that wants a password",
                           [=] (const Tarv::CommandCall& call)
                           {
                               if (call.values[1].isEmpty())
                                   reportPassword (call);
                               else if (const auto device = find (call.value()))
                                   device->sendPasswordAuthentication (call.values[1]);
                           },
                           reportPassword },
                         { commandPrefix + "SendUserPassword", "DEVICE USER PASSWORD",
                           "Network MIDI 2.0 Client: the same with a user name",
                           [=] (const Tarv::CommandCall& call)
                           {
                               if (call.values[1].isEmpty() || call.values[2].isEmpty())
                                   reportUser (call);
                               else if (const auto device = find (call.value()))
                                   device->sendUserAuthentication ({ call.values[1], call.values[2] });
                           },
                           reportUser } });
}

} // namespace Tr
