#pragma once

#include "netmidi/NetMIDIPersistence.h"
#include "transports/common/HostFamily.h"
#include "transports/rtpmidi/RtpMidiFactoryBase.h"
#include "transports/rtpmidi/RtpMidiHost.h"

#include <utility>
#include <vector>

namespace Tr
{

// The endpoints of this computer that peers can invite by RTP-MIDI, and the sessions that peers have begun.
class RtpMidiHostFactory : public HostFamily<RtpMidiFactoryBase, RtpMidiHost>
{
public:
    static RtpMidiHostFactory* getInstance();
    static RtpMidiHostFactory* getExisting();

    RtpMidiHostFactory();
    ~RtpMidiHostFactory() override;

    // A new host is started, and announced if the family is running. The first host is that of the computer
    // itself.
    std::shared_ptr<RtpMidiHost> getOrCreateHost (const Tarv::BString& name);
    std::shared_ptr<RtpMidiHost> findMainHost() const;

    // Call this when the user has ended the peer's session. The peer invites again at once, so it is rejected
    // for 10 seconds, after which programs give up.
    void sendAway (const PeerKey&);
    bool isSentAway (const PeerKey&) const;

    // Call this when the host has a new name. Its sessions take it over.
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
