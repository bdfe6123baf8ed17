#pragma once

#include "netmidi/NetMIDIPersistence.h"
#include "transports/common/HostFamily.h"
#include "transports/rtpmidi/RtpMidiFactoryBase.h"
#include "transports/rtpmidi/RtpMidiHost.h"

#include <utility>
#include <vector>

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

    // The user has ended this peer's session. He invites again at once, so he is refused for a while: then
    // programs give up.
    void sendAway (const PeerKey&);
    bool isSentAway (const PeerKey&) const;

    // It has another name: its sessions follow.
    void onHostChanged (RtpMidiHost&);

    int32_t typeCode() const override;
    Tarv::BString typeName (bool isInput) const override;

    NetMIDIPersistence* getPersistence() override { return &persistence; }

    std::shared_ptr<NetMIDIDeviceBase> createDevice() override;

private:
    std::vector<std::pair<PeerKey, int64_t>> sentAway GUARDED_BY (lock); // and until when
    NetMIDIPersistence persistence;
};

} // namespace Tr
