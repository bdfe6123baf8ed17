#pragma once

#include "netmidi/NetMIDIPersistence.h"
#include "transports/common/LocalHosts.h"
#include "transports/rtpmidi/RtpMidiFactoryBase.h"
#include "transports/rtpmidi/RtpMidiHost.h"

namespace Tr
{

// The endpoints of this computer that others can invite by RTP-MIDI, and the sessions that they began.
class RtpMidiHostFactory : public RtpMidiFactoryBase
{
public:
    static RtpMidiHostFactory* getInstance();
    static RtpMidiHostFactory* getExisting();

    RtpMidiHostFactory();
    ~RtpMidiHostFactory() override;

    LocalHosts<RtpMidiHost> hosts;

    // A new one is started, and announced when the family runs. The first one is that of the computer itself.
    std::shared_ptr<RtpMidiHost> getOrCreateHost (const Tarv::BString& name);
    std::shared_ptr<RtpMidiHost> findMainHost() const;

    // It has another name: its sessions follow.
    void onHostChanged (RtpMidiHost&);

    bool isDiscoverable() const { return getSwitch ("Discoverable", false); }

    void setDiscoverable (bool on);

    int32_t typeCode() const override;
    Tarv::BString typeName (bool isInput) const override;

    bool isStarted() const override { return started; }

    NetMIDIPersistence* getPersistence() override { return &persistence; }

    std::shared_ptr<NetMIDIDeviceBase> createDevice() override;
    void removeAllDevices() override;

    // Also: -rtphEnableDiscoverable, -rtphDisableDiscoverable, -rtphAllowAll, -rtphNotAllowAll
    void handleMasterCommand (Tarv::BStringList& arguments) override;

protected:
    void startImpl() override;
    void stopImpl() override;

private:
    // Remembered peers come back by themselves, but no other one of their name while they play.
    class Persistence : public NetMIDIPersistence
    {
    public:
        using NetMIDIPersistence::NetMIDIPersistence;

        ~Persistence() override { shutDown(); }

    private:
        bool shouldAutoAccept (NetMIDIDeviceBase&, bool& retry) override;
    };

    void removeHosts();

    std::atomic<bool> started{ false };
    Persistence persistence;
};

} // namespace Tr
