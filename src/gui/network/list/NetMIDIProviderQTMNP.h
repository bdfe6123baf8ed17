#pragma once

#include "gui/network/list/NetMIDIHostEntryProvider.h"
#include "platform/lock.h"
#include "qtmnp/discovery/NetMidiDirectoryListener.h"
#include "qtmnp/hub/NetMidiConnectionListener.h"

#include <optional>
#include <vector>

// Provides the rows of the peers that speak the program's own protocol. Calls from the manager's threads only
// store what has happened. The message thread then updates the rows.
class NetMIDIProviderQTMNP : public NetMIDIHostEntryProvider,
                             private Tr::NetMidiDirectoryListener,
                             private Tr::NetMidiConnectionListener
{
public:
    NetMIDIProviderQTMNP();

    void rescan() override;
    void checkConditions() override;

private:
    void start() override;
    void stop() override;

    void onDirectoryChanged() override { requestRescan(); }

    void incomingConnectionRequested (const Tr::NetMidiIdentity& peer) override;
    void devicePortsReady (const Tr::NetMidiIdentity&, Tr::ConnectionKind, Tr::MidiManagerDev&,
                           Tr::MidiManagerDev&) override;
    void deviceDisconnected (const Tr::NetMidiIdentity& peer, Tr::ConnectionKind, Tr::DisconnectCode code,
                             const Tarv::BString& reason, Tr::MidiManagerDev&, Tr::MidiManagerDev&) override;
    void connectionClosed (const Tr::NetMidiIdentity& peer, Tr::ConnectionKind, bool closedLocally,
                           Tr::DisconnectCode code, const Tarv::BString& reason) override;
    void connectionStateChanged (const Tr::NetMidiIdentity&, Tr::ConnectionKind, Tr::SessionState) override;

    void nameListsChanged() override { requestRescan(); }

    void passwordRequested (const Tr::NetMidiIdentity&, bool) override { requestRescan(); }

    struct Event
    {
        Tr::PeerKey peer;
        std::optional<Tarv::BString> end; // why a connection ended
        bool wantsAttention = false;      // whether the peer waits for the user
    };

    void note (const Event& event);
    std::vector<Event> takeEvents();

    Mutex lock;
    std::vector<Event> events GUARDED_BY (lock);

    bool alertShown = false;
};
