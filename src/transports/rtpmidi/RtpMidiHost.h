#pragma once

#include "netmidi/mdns/MDNS.h"
#include "transports/common/PeerBindings.h"
#include "transports/rtpmidi/RtpMidiPacket.h"
#include "transports/rtpmidi/UdpPortPair.h"

#include <atomic>
#include <memory>
#include <mutex>

namespace Tr
{

class RtpMidiHostDevice;
class RtpMidiHostFactory;

// An endpoint of this computer that others can invite: two ports, a name, and its announcement. It hands each
// datagram to the session that the sender's address belongs to, and begins one for an invitation. Its family
// holds it, and stops it before it lets go.
class RtpMidiHost : public std::enable_shared_from_this<RtpMidiHost>,
                    private Tarv::BSocketUDP::Listener,
                    private MDNS::Listener
{
public:
    RtpMidiHost (RtpMidiHostFactory& ownFamily, const Tarv::BString& hostName);
    ~RtpMidiHost() override;

    Tarv::BString getName() const;
    void setName (const Tarv::BString& name);

    // The same ports as last time, if they are free. False when there are none.
    bool start();

    // Tells all sessions.
    void stop (uint32_t reason);

    int getPort() const { return port; }

    // Others find it, if the family allows that.
    void setExposed (bool on);

    //--- For its sessions

    bool send (const Tarv::BNetAddress& to, std::span<const uint8_t> datagram, bool onDataPort);
    void unbind (RtpMidiHostDevice&);

protected:
    virtual int openSockets();
    virtual bool sendDatagram (const Tarv::BNetAddress& to, std::span<const uint8_t> datagram,
                               bool onDataPort);
    void handleDatagram (std::span<const uint8_t> datagram, const Tarv::BNetAddress& sender, bool onDataPort);

private:
    using Session = std::shared_ptr<RtpMidiHostDevice>;

    // Whom nobody knows yet: RtpMidiHostReceiving.cpp
    void handleOutsideSession (std::span<const uint8_t> datagram, const Tarv::BNetAddress& sender,
                               bool onDataPort);
    void handleInvitation (std::span<const uint8_t> datagram, const Tarv::BNetAddress& sender);
    void answer (RtpMidiPacket::Command, uint32_t token, const Tarv::BNetAddress& to, bool onDataPort);
    bool isRepeated (const RtpMidiSessionCommand&) const;
    Session findSession (const RtpMidiSessionCommand&, const Tarv::BNetAddress& sender) const;
    Session makeSession (const RtpMidiSessionCommand&, const Tarv::BNetAddress& sender);

    void dataReceived (Tarv::BSocketUDP*, const uint8_t* data, int length,
                       const Tarv::BNetAddress& from) override;
    void socketError (Tarv::BSocketUDP*, int code) override;

    RtpMidiHostFactory& family;

    mutable std::mutex lock; // Guards the next one; nothing is taken under it.
    Tarv::BString name;

    std::atomic<int> port{ 0 }; // the control port; 0: not started
    std::atomic<bool> exposed{ false };
    PeerBindings<RtpMidiHostDevice> bindings;
    UdpPortPair ports;
};

} // namespace Tr
