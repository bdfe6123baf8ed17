#pragma once

#include "platform/lock.h"
#include "transports/common/SessionHost.h"
#include "transports/netmidi2/M2NetPacket.h"

#include <vector>

namespace Tr
{

class M2NetHostDevice;
class M2NetHostFactory;

// An endpoint of this computer for Network MIDI 2.0. It hands each datagram to the session that the sender's
// address belongs to, and begins one for an invitation.
class M2NetHost : public SessionHost, public std::enable_shared_from_this<M2NetHost>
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

    Tarv::BString getProductInstanceId() const;

    // Under which the announcement names it, where that is not the name itself.
    void setServiceNameBase (const Tarv::BString& base);

    //--- For its sessions

    bool send (const Tarv::BNetAddress& to, std::span<const uint8_t> datagram);
    using SessionHost::mayAnswerStranger;

    // From an address that belongs to no session, or no longer.
    void handleInvitation (const M2NetPacketR& invitation, const Tarv::BNetAddress& sender);

    // The addresses that belong to the session from now on.
    void bind (const std::shared_ptr<M2NetHostDevice>&, const Tarv::BList<Tarv::BNetAddress>&);

protected:
    int openPorts() override;
    void closePorts() override;
    virtual bool sendDatagram (const Tarv::BNetAddress& to, std::span<const uint8_t> datagram);
    void handleDatagram (std::span<const uint8_t> datagram, const Tarv::BNetAddress& sender);

private:
    bool isDiscoverable() const override;
    void describe (MDNSServiceDescriptor&) override;
    void nameChanged() override;
    Tarv::BString getServiceName();
    Session findMoved (const M2NetCommands&, const Tarv::BNetAddress& sender) const;
    bool noteUnknown (const M2NetPacketW& said, const Tarv::BNetAddress& sender);
    void settle (const Session&, bool hasMoved);
    bool admits (std::span<const uint8_t> datagram, const Tarv::BNetAddress& sender);
    void answer (const M2NetPacketW&, const Tarv::BNetAddress& to);
    void handleOutsideSession (const M2NetPacketR&, const Tarv::BNetAddress& sender);

    void dataReceived (Tarv::BSocketUDP*, const uint8_t* data, int length,
                       const Tarv::BNetAddress& from) override;

    M2NetHostFactory& family;
    const Tarv::BString ownInstanceId;

    Mutex lock; // Nothing is taken under it.
    Tarv::BString serviceNameBase GUARDED_BY (lock);
    Tarv::BString serviceName GUARDED_BY (lock); // made when it is needed first

    // Somebody plays without a session, or in one of these by a card that nobody knows.
    struct Unknown
    {
        Tarv::BNetAddress sender;
        M2NetPacketW said;
        std::vector<std::weak_ptr<NetMIDIDeviceBase>> asked; // They haven't answered yet.
    };

    std::vector<Unknown> unknown; // on the thread that receives

    Tarv::BSocketUDP socket{ "UDP Socket" };
};

} // namespace Tr
