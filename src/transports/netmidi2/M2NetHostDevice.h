#pragma once

#include "transports/common/HostLink.h"
#include "transports/netmidi2/M2NetDevice.h"

#include <memory>

namespace Tr
{

class M2NetHost;
class M2NetHostFactory;

// A session that a peer has begun with one of this computer's endpoints. It decides who gets in: whoever
// proves that he knows a secret, where one is asked for, and whom the user accepts, now or before.
class M2NetHostDevice : public M2NetDevice
{
public:
    explicit M2NetHostDevice (M2NetHostFactory& ownFamily);
    ~M2NetHostDevice() override;

    // Accepts the peer while he waits for it.
    bool connect() override;

    void begin (const NetMIDIDeviceIdentity& remote, const NetMIDIDeviceIdentity& local)
        REQUIRES (lock) override;
    void setDisconnected (bool byPeer, uint32_t reason, const Tarv::BString& message) override;
    Tarv::BString getPersistentId() const override;

    bool supportsManualAddress() const override { return false; }

    //--- For its host

    std::shared_ptr<M2NetHost> getHost() const;
    void setHost (const std::shared_ptr<M2NetHost>&);

    using M2NetDevice::askForSign;

    // The host has other names.
    void followHost();

    Tarv::BNetAddress getPeerAddress() const override;

    void handleInvitation (const M2NetPacketR& command, const Tarv::BNetAddress& source);

    // The peer has started anew: the old session ends without a word to him.
    void endForNewcomer();

    // Takes the names over that this computer knows the peer by as his client.
    void copyNames (const NetMIDIDeviceIdentity& client);

protected:
    bool sendDatagram (const Tarv::BNetAddress& to, std::span<const uint8_t> bytes) override;
    void handleCommand (const M2NetPacketR& command, const Tarv::BNetAddress& source) override;
    void beforePlaying() override;
    bool checkPacketSource (const Tarv::BNetAddress& source, bool logUnsolicited) override;
    void onIncomingConnection() override;
    void notifyChanged (int32_t changes) override;
    const char* findStatusText() const REQUIRES (lock) override;

private:
    // Changes, beside those of the base.
    static constexpr int32_t waitsForUser = 0x20, waitsForCredentials = 0x40;

    M2NetHostFactory& hosts() const;
    void followKind (const M2NetHost&) REQUIRES (lock);

    bool isTakenFrom (const Tarv::BNetAddress& source) const;
    void ask (Credentials kind, bool isFirst);
    void handleProof (Credentials kind, const M2NetPacketR& command, const Tarv::BNetAddress& source);
    bool isProved (Credentials kind, const M2NetPacketR& command,
                   const std::array<uint8_t, M2Net::digestSize>&, bool& isUserUnknown) const;
    void decideAcceptance();
    void accept (const char* reason);
    void reply (uint8_t code);

    SessionTimers::Timer pendingTimer, askAgainTimer;

    HostLink<M2NetHost> host;

    // Who is dealt with: the sender of the right digest, else of the last invitation.
    Tarv::BNetAddress inviter GUARDED_BY (lock);
    std::optional<std::array<uint8_t, M2Net::digestSize>> lastDigest GUARDED_BY (lock);
    int64_t nonceTime GUARDED_BY (lock) = 0;

    std::atomic<int64_t> lastInvitationTime{ 0 };
    std::atomic<bool> lastUserUnknown{ false };
};

} // namespace Tr
