#pragma once

#include "foundation/net/BSocketUDP.h"
#include "netmidi/mdns/MDNS.h"
#include "transports/common/PeerBindings.h"
#include "transports/netmidi2/M2NetPacket.h"

#include <atomic>
#include <memory>
#include <mutex>

namespace Tr
{

class M2NetHostDevice;
class M2NetHostFactory;

// An endpoint of this computer that others can invite: a socket, a name, and its announcement. It hands each
// datagram to the session that the sender's address belongs to, and begins one for an invitation. Its family
// holds it, and stops it before it lets go.
class M2NetHost : public std::enable_shared_from_this<M2NetHost>,
                  private Tarv::BSocketUDP::Listener,
                  private MDNS::Listener
{
public:
    enum Kind
    {
        mainHost,  // the computer's own
        directHost // stands for one of its MIDI ports
    };

    // Without an id it has that of this installation.
    M2NetHost (M2NetHostFactory& ownFamily, Kind kindOfHost, const Tarv::BString& endpointName,
               const Tarv::BString& productInstanceId);
    ~M2NetHost() override;

    const Kind kind;

    Tarv::BString getName() const;
    Tarv::BString getProductInstanceId() const;

    // Under which the announcement names it, where that is not the name itself.
    void setServiceNameBase (const Tarv::BString& base);
    void setName (const Tarv::BString& name);

    // The same port as last time, if it is free. False when there is none.
    bool start();

    // Tells all sessions; for the reasons below `powerDown` they are forgotten.
    void stop (uint32_t reason);

    int getPort() const { return port; }

    // Others find it, if the family allows that.
    void setExposed (bool on);

    bool isExposed() const { return exposed; }

    int countConnected() const;

    //--- For its sessions

    bool send (const Tarv::BNetAddress& to, std::span<const uint8_t> datagram);

    // From an address that belongs to no session, or no longer.
    void handleInvitation (const M2NetPacketR& invitation, const Tarv::BNetAddress& sender);

    // The addresses that belong to the session from now on.
    void bind (const std::shared_ptr<M2NetHostDevice>&, const Tarv::BList<Tarv::BNetAddress>&);
    void unbind (M2NetHostDevice&);

protected:
    virtual int openSocket();
    virtual bool sendDatagram (const Tarv::BNetAddress& to, std::span<const uint8_t> datagram);
    void handleDatagram (std::span<const uint8_t> datagram, const Tarv::BNetAddress& sender);

private:
    Tarv::BString getServiceName();
    void handleOutsideSession (const M2NetPacketR&, const Tarv::BNetAddress& sender, bool& hasSaidBye);

    void dataReceived (Tarv::BSocketUDP*, const uint8_t* data, int length,
                       const Tarv::BNetAddress& from) override;
    void socketError (Tarv::BSocketUDP*, int code) override;

    M2NetHostFactory& family;
    const Tarv::BString ownInstanceId;

    mutable std::mutex lock; // Guards the next three; nothing is taken under it.
    Tarv::BString name;
    Tarv::BString serviceNameBase;
    Tarv::BString serviceName; // made when it is needed first

    std::atomic<int> port{ 0 }; // 0: not started
    std::atomic<bool> exposed{ false };
    PeerBindings<M2NetHostDevice> bindings;
    Tarv::BSocketUDP socket;
};

} // namespace Tr
