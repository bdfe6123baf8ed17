#pragma once

#include "foundation/net/BSocketUDP.h"
#include "transports/netmidi2/M2NetAuthentication.h"
#include "transports/netmidi2/M2NetDevice.h"

namespace Tr
{

class M2NetClientFactory;

// A session that this computer begins. It invites the host at each of its addresses in turn. If the host
// requires authentication, the session uses the credentials of the last session there, or else asks the user.
// It has a socket of its own.
class M2NetClientDevice : public M2NetDevice, private Tarv::BSocketUDP::Listener
{
public:
    explicit M2NetClientDevice (M2NetClientFactory& ownFamily);
    ~M2NetClientDevice() override;

    // Call these while the host waits for credentials. They return true if the credentials were sent, or are
    // no longer needed.
    bool sendPasswordAuthentication (const Tarv::BString& secret);
    bool sendUserAuthentication (const M2NetUser&);

    bool connect() override;

    bool isPeerAsking() const override { return isInviting() && isHostAsking; }

    Tarv::BString passwordCommand() const override;
    int countWrongPasswords() const override;
    void begin (const NetMIDIDeviceIdentity& remote, const NetMIDIDeviceIdentity& local)
        REQUIRES (lock) override;
    void setProbing (bool on, int milliseconds) override;

    // What was wrong with the last credentials: M2Net::Failure.
    int getFailures() const { return failures; }

protected:
    // Returns false if no port is free.
    virtual bool openSocket();
    virtual void closeSocket();
    bool sendDatagram (const Tarv::BNetAddress& to, std::span<const uint8_t> bytes) override;

    void handleCommand (const M2NetPacketR& command, const Tarv::BNetAddress& source) override;
    void resetSession() override;
    void notifyChanged (int32_t changes) override;
    const char* findStatusText() const REQUIRES (lock) override;
    void onDeleted() override;
    void callOff() override;

private:
    // Changes, in addition to those of the base class.
    static constexpr int32_t needsCredentials = 0x20, hostIsAsking = 0x40;

    M2NetClientFactory& clients() const;

    void invite (bool isFirst);
    void inviteAgain();
    bool prove (Credentials kind, const M2NetUser&);
    void handleReply (const M2NetPacketR&, const Tarv::BNetAddress& source);
    void handleAuthenticationRequired (const M2NetPacketR&);
    void rememberCredentials();

    void dataReceived (Tarv::BSocketUDP*, const uint8_t* data, int length,
                       const Tarv::BNetAddress& from) override;
    void socketError (Tarv::BSocketUDP*, int code) override;

    SessionTimers::Timer inviteTimer;

    int invitedAddress GUARDED_BY (lock) = 0;
    M2NetUser credentials GUARDED_BY (lock); // sent, but not confirmed yet

    std::atomic<bool> isHostAsking{ false };      // the host is asking its user
    std::atomic<bool> mayHearLateAnswer{ false }; // the last goodbye may still be on its way
    std::atomic<int> failures{ 0 };
    Tarv::BSocketUDP socket;
};

} // namespace Tr
