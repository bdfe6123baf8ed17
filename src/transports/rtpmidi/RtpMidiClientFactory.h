#pragma once

#include "transports/common/ClientFamily.h"
#include "transports/rtpmidi/RtpMidiFactoryBase.h"

namespace Tr
{

// The sessions that this computer begins over RTP-MIDI. Their hosts have been discovered, added by the user,
// or remembered.
class RtpMidiClientFactory : public ClientFamily<RtpMidiFactoryBase>
{
public:
    static RtpMidiClientFactory* getInstance();
    static RtpMidiClientFactory* getExisting();

    RtpMidiClientFactory();
    ~RtpMidiClientFactory() override;

    int32_t typeCode() const override;
    Tarv::BString typeName (bool isInput) const override;

    NetMIDIPersistence* getPersistence() override { return &persistence; }

    std::shared_ptr<NetMIDIDeviceBase> createDevice() override;

protected:
    void addressesChanged (const Tarv::BList<Tarv::BNetAddress>& added,
                           const Tarv::BList<Tarv::BNetAddress>& removed) override;

private:
    NetMIDIFactoryBase* findHosts() const override;
    bool readService (const MDNSServiceDescriptor&, NetMIDIDeviceIdentity& found) const override;
    void logService (const char* event, const MDNSServiceDescriptor&) const override;

    Persistence persistence;
};

} // namespace Tr
