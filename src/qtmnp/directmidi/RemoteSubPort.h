#pragma once

#include "foundation/BString.h"
#include "netmidi/PeerPort.h"
#include "platform/lock.h"
#include "qtmnp/session/QTMNP_SubPort.h"

#include <functional>
#include <memory>

namespace Tr
{

class AbstractSubPortMIDIFactory;

// A port that a peer offers and that somebody here has opened. It outlasts the sessions of the peer, whose
// sub-ports come and go, and has his virtual port.
class RemoteSubPort : private PeerPort::Owner
{
public:
    RemoteSubPort (AbstractSubPortMIDIFactory& family, const PeerKey& ofWhom, const Tarv::BString& portName);
    ~RemoteSubPort() override;

    const PeerKey peer;
    const Tarv::BString name;

    // It is reached through this one from now on.
    void follow (const std::shared_ptr<QTMNP_SubPort>&);

    // Tells the virtual port how things stand. False when nobody needs this object any more.
    bool update();

    QTMNP_SubPort_Info getInfo() const;

    PeerPort peerPort;

private:
    PeerPort::Ends findOwnPorts() override;
    std::shared_ptr<QTMNP_SubPort> getSubPort() const;

    AbstractSubPortMIDIFactory& factory;

    mutable Mutex lock;
    std::weak_ptr<QTMNP_SubPort> subPort GUARDED_BY (lock);
};

// The name for the virtual port of a peer's port, cut to 25 bytes where that is possible. `adjust` may change
// each proposal.
Tarv::BString makeVirtualPortName (const Tarv::BString& name, const Tarv::BString& host,
                                   const std::function<Tarv::BString (const Tarv::BString&)>& adjust);

} // namespace Tr
