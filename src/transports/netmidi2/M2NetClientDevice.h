#pragma once

#include "foundation/net/BSocketUDP.h"
#include "transports/netmidi2/M2NetAuthentication.h"
#include "transports/netmidi2/M2NetDevice.h"

namespace Tr
{

class M2NetClientFactory;

// A session that this computer begins. It invites the host, at each of its addresses in turn, and proves who
// it is when it is asked to: with what opened a session there before, else with what the user says. It has a
// socket of its own.
class M2NetClientDevice : public M2NetDevice, private Tarv::BSocketUDP::Listener
{
public:
    explicit M2NetClientDevice (M2NetClientFactory& ownFamily);
    ~M2NetClientDevice() override;

    // While the host waits for it. True when it was sent, or is no longer needed.
    bool sendPasswordAuthentication (const Tarv::BString& secret);
    bool sendUserAuthentication (const M2NetUser&);

    bool connect() override;

    bool isPeerAsking() const override { return isInviting() && isHostAsking; }

    Tarv::BString passwordWords() const override;
    int countWrongPasswords() const override;
    void begin (const NetMIDIDeviceIdentity& remote, const NetMIDIDeviceIdentity& local)
        REQUIRES (lock) override;
    void setProbing (bool on, int milliseconds) override;

    // Of the last answer: M2Net::Failure.
    int getFailures() const { return failures; }

protected:
    // False when there is no port to be had.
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
    // Changes, beside those of the base.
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
    M2NetUser credentials GUARDED_BY (lock); // of the answer under way

    std::atomic<bool> isHostAsking{ false }; // its user
    std::atomic<bool> mayHearLateAnswer{ false }; // The last goodbye is still on its way.
    std::atomic<int> failures{ 0 };
    Tarv::BSocketUDP socket;
};

} // namespace Tr
