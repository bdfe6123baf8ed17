#pragma once

#include "netmidi/NetMIDIPersistence.h"
#include "transports/common/HostFamily.h"
#include "transports/rtpmidi/RtpMidiFactoryBase.h"
#include "transports/rtpmidi/RtpMidiHost.h"

namespace Tr
{

// The endpoints of this computer that others can invite by RTP-MIDI, and the sessions that they began.
class RtpMidiHostFactory : public HostFamily<RtpMidiFactoryBase, RtpMidiHost>
{
public:
    static RtpMidiHostFactory* getInstance();
    static RtpMidiHostFactory* getExisting();

    RtpMidiHostFactory();
    ~RtpMidiHostFactory() override;

    // A new one is started, and announced when the family runs. The first one is that of the computer itself.
    std::shared_ptr<RtpMidiHost> getOrCreateHost (const Tarv::BString& name);
    std::shared_ptr<RtpMidiHost> findMainHost() const;

    // It has another name: its sessions follow.
    void onHostChanged (RtpMidiHost&);

    int32_t typeCode() const override;
    Tarv::BString typeName (bool isInput) const override;

    NetMIDIPersistence* getPersistence() override { return &persistence; }

    std::shared_ptr<NetMIDIDeviceBase> createDevice() override;

private:
    NetMIDIPersistence persistence;
};

} // namespace Tr
