#pragma once

#include "platform/lock.h"
#include "qtmnp/session/TCP_MIDI_Transceiver.h"

#include <functional>
#include <memory>
#include <optional>

// Hears of the Direct MIDI ports that a peer offers while he is connected. It is used on one thread; the
// session's threads only leave here what they have to say.
class PeerPortWatch : private SessionSubPorts::SubPortListSubscriber,
                      private SessionSubPorts::SubPortListener,
                      private QTMNP_SubPort::Listener
{
public:
    using Session = std::shared_ptr<TCP_MIDI_Transceiver>;
    using Ports = SessionSubPorts::SubPortList;

    // Something is new. On any thread, up to the end of the destructor.
    explicit PeerPortWatch (std::function<void()> onChange);
    ~PeerPortWatch() override;

    // His session; null when he is not connected. It may serve somebody else later.
    void follow (const Session& newSession, const Tr::PeerKey& newPeer = {});

    const Session& getSession() const { return session; }

    // What he offers; none before his list has come.
    std::optional<Ports> getOffered() const;

    // Null when nobody has wanted this port yet. Its changes are heard from now on.
    std::shared_ptr<QTMNP_SubPort> findPort (const QTMNP_SubPort_Info& port);

private:
    bool isOf (const Tr::PeerKey& other) const;

    void subPortListReceived (TCP_MIDI_Transceiver& from, int type, const Ports& ports) override;

    void subPortAdded (QTMNP_SubPort&) override { changed(); }

    void subPortDetached (QTMNP_SubPort&) override { changed(); }

    void subPortConnecting (QTMNP_SubPort&) override { changed(); }

    void subPortConnected (QTMNP_SubPort&) override { changed(); }

    void subPortDisconnected (QTMNP_SubPort&, int) override { changed(); }

    void offeredDirectionsChanged (QTMNP_SubPort&) override { changed(); }

    const std::function<void()> changed;
    Session session;

    mutable Mutex lock; // Nothing is called while it is held.
    Tr::PeerKey peer GUARDED_BY (lock);
    std::optional<Ports> offered GUARDED_BY (lock);
};
