#include "gui/network/PeerPortWatch.h"

#include "platform/lock.h"

#include <utility>

PeerPortWatch::PeerPortWatch (const Tr::PeerKey& watchedPeer, std::function<void()> onChange) :
    peer (watchedPeer),
    changed (std::move (onChange))
{
}

PeerPortWatch::~PeerPortWatch()
{
    follow (nullptr);
}

void PeerPortWatch::follow (const Session& newSession)
{
    if (newSession == session)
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
        offered.reset();
    }
    if (session != nullptr)
    {
        session->subPortListeners.add (this);
        session->subscribeSubPortList (this);
    }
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

// The session of a client may serve another peer by now.
void PeerPortWatch::subPortListReceived (TCP_MIDI_Transceiver& from, int type, const Ports& ports)
{
    if (type != QTMNP_SubPort_DirectMIDI || from.getRemoteIdentity().peer != peer)
        return;
    {
        const Lock hold (lock);
        offered = ports;
    }
    changed();
}
