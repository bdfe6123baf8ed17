#pragma once

#include "netmidi/NetMIDIPersistence.h"
#include "netmidi/mdns/MDNS.h"
#include "transports/rtpmidi/RtpMidiClientDevice.h"
#include "transports/rtpmidi/RtpMidiFactoryBase.h"

namespace Tr
{

// The sessions of RTP-MIDI that this computer begins, with the peers that it finds, that the user adds and
// that it remembers.
class RtpMidiClientFactory : public RtpMidiFactoryBase, private MDNS::Listener
{
public:
    static RtpMidiClientFactory* getInstance();
    static RtpMidiClientFactory* getExisting();

    RtpMidiClientFactory();
    ~RtpMidiClientFactory() override;

    // The name under which peers see this computer.
    void setLocalEndpointName (const Tarv::BString& name);
    Tarv::BString getLocalEndpointName() const;

    bool isDiscoveryEnabled() const { return getSwitch ("Discovery", true); }

    void setDiscoveryEnabled (bool on);

    int32_t typeCode() const override;
    Tarv::BString typeName (bool isInput) const override;

    bool isStarted() const override { return started; }

    NetMIDIPersistence* getPersistence() override { return &persistence; }

    std::shared_ptr<NetMIDIDeviceBase> createDevice() override;

    // Also: -rtpcEnableDiscovery, -rtpcDisableDiscovery
    void handleMasterCommand (Tarv::BStringList& arguments) override;

protected:
    void startImpl() override;
    void stopImpl() override;
    void onTimer (Tarv::BTimer*) override;

private:
    // A peer that is connected to us is not invited.
    class Persistence : public NetMIDIPersistence
    {
    public:
        using NetMIDIPersistence::NetMIDIPersistence;

        ~Persistence() override { shutDown(); }

    private:
        bool shouldAutoConnectTo (NetMIDIDeviceBase&) override;
    };

    Device findDeviceForService (const MDNSServiceDescriptor&) const;
    Device findMovedDevice (const NetMIDIDeviceIdentity& found) const;
    void reportAbsent (NetMIDIDeviceBase&);

    void serviceDiscovered (MDNS&, const MDNSServiceDescriptor&) override;
    void serviceChanged (MDNS&, const MDNSServiceDescriptor&) override;
    void serviceVanished (MDNS&, const MDNSServiceDescriptor&) override;

    std::atomic<bool> started{ false };
    Tarv::BString localEndpointName; // guarded by `lock`
    Tarv::BTimer settleTimer;        // Two peers of one name are told apart with time.
    Persistence persistence;
};

} // namespace Tr
