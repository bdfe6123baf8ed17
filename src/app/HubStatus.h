#pragma once

#include "app/StatusLines.h"
#include "foundation/BString.h"
#include "midi/ports/MidiManagerDeviceControlListener.h"
#include "qtmnp/hub/NetMidiConnectionListener.h"

#include <cstdint>
#include <map>
#include <mutex>

// Takes the facts about the running hub from its managers. All that is kept here is what these forget: since
// when a peer is in his state, and what came before. Any thread may ask.
//
// It also writes into the log what the MIDI manager tells about ports.
class HubStatus : private Tr::NetMidiConnectionListener, private Tr::MidiManagerDeviceControlListener
{
public:
    explicit HubStatus (const Tarv::BString& program);
    ~HubStatus() override;

    // Ports and routes only with `isFull`.
    HubFacts getFacts (bool isFull = false);

private:
    struct Memory
    {
        HubFacts::Peer state = HubFacts::Peer::isThere;
        int64_t since = 0;
        bool wasConnected = false;
        bool refusedUs = false;
        bool refusedPassword = false;
        bool gavePassword = false; // It wanted one until this state began.
        Tarv::BString oldName;
    };

    void connectionClosed (const Tr::NetMidiIdentity&, Tr::ConnectionKind, bool closedLocally,
                           Tr::DisconnectCode, const Tarv::BString& reason) override;
    void passwordRequested (const Tr::NetMidiIdentity&, bool previousWasWrong) override;
    void portLog (int index, bool isInput, const Tarv::BString& text) override;
    void portAlert (int index, bool isInput, const Tarv::BString& text) override;

    void addOwnProtocol (HubFacts&);
    void addDevices (HubFacts&);
    bool isFormerName (const Tarv::BString& id, const Tarv::BString& name);
    void add (HubFacts&, HubFacts::Connection); // with `lock` held

    const Tarv::BString programName;
    std::mutex lock; // Guards what follows.
    std::map<Tarv::BString, Memory> memories;
    std::map<Tarv::BString, Tarv::BString> names; // by id, as they were last seen
};
