#include "gui/network/details/PeerPortWatch.h"

#include "platform/lock.h"

#include <utility>

PeerPortWatch::PeerPortWatch (std::function<void()> onChange) : changed (std::move (onChange)) {}

PeerPortWatch::~PeerPortWatch()
{
    follow (nullptr);
}

void PeerPortWatch::follow (const Session& newSession, const Tr::PeerKey& newPeer)
{
    if (newSession == session && isOf (newPeer))
        return;
    if (session != nullptr)
    {
        session->unsubscribeSubPortList (this);
        session->subPortListeners.remove (this);
        QTMNP_SubPort::removeListenerEverywhere (this);
    }
    session = newSession;
    {
        const Lock hold (lock);
        peer = newPeer;
        offered.reset();
    }
    if (session != nullptr)
    {
        session->subPortListeners.add (this);
        session->subscribeSubPortList (this);
    }
}

bool PeerPortWatch::isOf (const Tr::PeerKey& other) const
{
    const Lock hold (lock);
    return peer == other;
}

std::optional<PeerPortWatch::Ports> PeerPortWatch::getOffered() const
{
    const Lock hold (lock);
    return offered;
}

std::shared_ptr<QTMNP_SubPort> PeerPortWatch::findPort (const QTMNP_SubPort_Info& port)
{
    auto found = session != nullptr ? session->findSubPort (port.type, port.name) : nullptr;
    if (found != nullptr)
        found->listeners.add (this);
    return found;
}

// Ignores lists from another peer, because a client's session object may serve another peer by now.
void PeerPortWatch::subPortListReceived (TCP_MIDI_Transceiver& from, int type, const Ports& ports)
{
    const auto sender = from.getRemoteIdentity().peer;
    if (type != QTMNP_SubPort_DirectMIDI)
        return;
    {
        const Lock hold (lock);
        if (sender != peer)
            return;
        offered = ports;
    }
    changed();
}
