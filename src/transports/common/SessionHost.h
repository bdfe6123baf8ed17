#pragma once

#include "foundation/Budget.h"
#include "foundation/net/BSocketUDP.h"
#include "foundation/net/BudgetOfEach.h"
#include "netmidi/NetMIDIDeviceBase.h"
#include "netmidi/mdns/MDNS.h"
#include "platform/lock.h"
#include "transports/common/PeerBindings.h"

#include <atomic>

namespace Tr
{

// An endpoint of this computer that others can invite: ports, a name, and its announcement. It knows which
// addresses belong to which session. Its family holds it, and stops it before it lets go.
class SessionHost : protected Tarv::BSocketUDP::Listener, private MDNS::Listener
{
public:
    ~SessionHost() override;

    Tarv::BString getName() const;
    void setName (const Tarv::BString& name);

    // The same ports as last time, if they are free. False when there are none.
    bool start();

    // Tells all sessions; for the reasons below `powerDown` they are forgotten.
    void stop (uint32_t reason);

    int getPort() const { return port; }

    // Others find it, if the family allows that.
    void setExposed (bool on);

    bool isExposed() const { return exposed; }

    int countConnected() const;

    // The session has ended. Remembered peers keep it, without an address.
    void unbind (NetMIDIDeviceBase&);

protected:
    using Session = std::shared_ptr<NetMIDIDeviceBase>;

    // `protocolName` begins the lines in the log.
    SessionHost (const char* protocolName, const char* mdnsServiceType, const Tarv::BString& hostName);

    // The port that others invite; 0 when there was none to be had, which it logs. Derived destructors close
    // their ports for good.
    virtual int openPorts() = 0;
    virtual void closePorts() = 0;

    virtual bool isDiscoverable() const = 0;
    virtual void describe (MDNSServiceDescriptor&) = 0; // the name and properties of the announcement
    virtual void nameChanged() = 0;                     // before it is announced again

    // The addresses that belong to the session from now on, but for those of others that are let in. The
    // device by which its peer has waited there goes without a word: a goodbye would make him give up.
    void bind (const Session&, const Tarv::BList<Tarv::BNetAddress>&);

    // What comes from outside of a session passes one of these before anything is looked up, answered or
    // logged: it comes on the thread of the music, and it takes a while to find out who invites. When they
    // are false it gets lost, and who means it repeats it. Where a friend was connected last they leave him
    // his own share, whatever all others do: one stranger may have hundreds of addresses. Times are in
    // milliseconds.
    bool mayInvite (const Tarv::BNetAddress& sender, int64_t now);

    // All else, and answers to invitations and to those who wait. What nobody takes fills the socket's buffer
    // for seconds, and holds up the music.
    bool mayAnswerStranger (const Tarv::BNetAddress&, int64_t now);

    // An answer to one who was let in and doesn't play yet: strangers can't use these up.
    bool mayAnswerGuest (int64_t now);

    PeerBindings<NetMIDIDeviceBase> bindings;

private:
    struct Share
    {
        Tarv::BudgetOfEach ofEach;
        Tarv::Budget ofAll;
    };

    bool mayTake (Share SessionHost::*, int mostOfAll, const Tarv::BNetAddress& sender, int64_t now);

    void socketError (Tarv::BSocketUDP*, int code) override;

    const char* const logName;
    const char* const serviceType;
    mutable Mutex lock; // Nothing is taken under it.
    Tarv::BString name GUARDED_BY (lock);
    Share invitations GUARDED_BY (lock), answers GUARDED_BY (lock);
    Tarv::Budget answersToGuests GUARDED_BY (lock);
    std::atomic<int> port{ 0 }; // 0: not started
    std::atomic<bool> exposed{ false }, isStopping{ false };
};

} // namespace Tr
