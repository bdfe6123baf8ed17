#pragma once

#include "netmidi/NetMIDIPersistence.h"
#include "netmidi/mdns/MDNS.h"
#include "transports/netmidi2/M2NetAuthentication.h"
#include "transports/netmidi2/M2NetClientDevice.h"
#include "transports/netmidi2/M2NetFactoryBase.h"

namespace Tr
{

// The sessions of Network MIDI 2.0 that this computer begins, with the hosts that it finds, that the user
// adds and that it remembers.
class M2NetClientFactory : public M2NetFactoryBase, private MDNS::Listener
{
public:
    static M2NetClientFactory* getInstance();
    static M2NetClientFactory* getExisting();

    M2NetClientFactory();
    ~M2NetClientFactory() override;

    // The name under which hosts see this computer.
    void setLocalEndpointName (const Tarv::BString& name);
    Tarv::BString getLocalEndpointName() const;

    bool isDiscoveryEnabled() const { return getSwitch ("Discovery", true); }

    void setDiscoveryEnabled (bool on);

    M2NetClientAuthentication authentication;

    int32_t typeCode() const override;
    Tarv::BString typeName (bool isInput) const override;

    bool isStarted() const override { return started; }

    NetMIDIPersistence* getPersistence() override { return &persistence; }

    std::shared_ptr<NetMIDIDeviceBase> createDevice() override;

    // Asks the user for the credentials of the first session that needs some.
    void showIncomingConnectionAlert() override;

    // Also: -nm2cEnableDiscovery, -nm2cDisableDiscovery, -nm2cSendPassword DEVICE PASSWORD,
    // -nm2cSendUserPassword DEVICE USER PASSWORD
    void handleMasterCommand (Tarv::BStringList& arguments) override;

protected:
    void startImpl() override;
    void stopImpl() override;
    void onAlertAction (const Tarv::BString& alertId, const Tarv::BString& action) override;

private:
    // A host that is connected to us is not invited.
    class Persistence : public NetMIDIPersistence
    {
    public:
        using NetMIDIPersistence::NetMIDIPersistence;

        ~Persistence() override { shutDown(); }

    private:
        bool shouldAutoConnectTo (NetMIDIDeviceBase&) override;
    };

    Device findDeviceForService (const MDNSServiceDescriptor&) const;
    void reportAbsent (NetMIDIDeviceBase&);

    void serviceDiscovered (MDNS&, const MDNSServiceDescriptor&) override;
    void serviceChanged (MDNS&, const MDNSServiceDescriptor&) override;
    void serviceVanished (MDNS&, const MDNSServiceDescriptor&) override;

    std::atomic<bool> started{ false };
    Tarv::BString localEndpointName; // guarded by `lock`
    Persistence persistence;
};

} // namespace Tr
