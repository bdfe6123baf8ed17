#pragma once

#include "foundation/BString.h"
#include "foundation/BTimer.h"
#include "foundation/ListenerList.h"
#include "midi/ports/MidiDeviceListListener.h"
#include "midi/routing/MIDIRoute.h"
#include "qtmnp/hub/DisconnectReasons.h"
#include "qtmnp/session/MIDI_Port.h"
#include "qtmnp/session/TCP_MIDI_Transceiver.h"
#include "qtmnp/wire/NetMidiIdentity.h"

#include <memory>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

namespace Tr
{

class MIDIAlias;
class MidiDeviceBase;
class MidiManagerDev;
class NetMidiDevInput;
class NetMidiManagerImpl;

// What a connected peer is on this computer: a MIDI input and a MIDI output, joined by routes to a pair of
// virtual ports that all other programs can use.
//
// The manager makes devices and keeps them until its own end; a peer that comes back gets its old one. What
// is done about ports and routes happens on the manager's thread for devices, one thing after the other.
class NetMidiDev : public MIDI_Port,
                   public MidiDeviceListListener,
                   public MIDIRoute::Blocker,
                   public std::enable_shared_from_this<NetMidiDev>,
                   private Tarv::BTimer::Listener
{
public:
    struct Peer
    {
        NetMidiIdentity identity;
        ConnectionKind kind = ConnectionKind::outgoing;
    };

    NetMidiDev (NetMidiManagerImpl& owner, const Peer&);
    ~NetMidiDev() override;

    // The same for the whole run: "00007" and "NetMidi:00007".
    const int number;
    Tarv::BString numberText() const;
    Tarv::BString portId() const;

    // --- Sessions. The device is active while it has one, and plays to the one that joined last. ---------

    struct End
    {
        Peer peer;
        DisconnectCode code;
        Tarv::BString reason;
        bool isPending; // The peer is expected back.
    };

    void join (const std::shared_ptr<TCP_MIDI_Transceiver>&, const Peer&);

    enum class Leaving
    {
        neverJoined,
        othersRemain, // The device follows the newest of them.
        wasLast
    };

    // Ends all notes: nobody knows which of them this session has left on.
    Leaving leave (TCP_MIDI_Transceiver&, const End&);

    bool isActive() const;
    Peer getPeer() const;         // of the session that joined last
    std::optional<End> takeEnd(); // of the last session, once

    // --- MIDI from the peer, and to it: see forwardMidi. -------------------------------------------------

    void sendMidi (const uint8_t* bytes, int length) override;

    void sendOsc (const uint8_t*, int) override {}

    void endNotes(); // of all its sessions

    // --- Its ports in the MIDI manager ------------------------------------------------------------------

    struct Entries
    {
        MidiManagerDev* input = nullptr;
        MidiManagerDev* output = nullptr;

        explicit operator bool() const { return input != nullptr && output != nullptr; }

        bool areBothPresent() const;
        bool isAnyPresent() const;
    };

    Entries findOwnPorts() const; // Refreshes the list of ports.
    Entries findVirtualPorts() const;

    // For the ports, as they open and close.
    void addPort (MidiDeviceBase&);
    void removePort (MidiDeviceBase*);
    Tarv::ListenerList<NetMidiDevInput> inputs;

    void closePorts();

    // --- The virtual ports and the routes to them. On the thread for devices. ---------------------------

    Tarv::BString getVirtualPortName() const; // Empty: none.
    void setVirtualPortName (const Tarv::BString&);

    // False when there can't be any; then the name is empty.
    bool addVirtualPorts();

    // Makes the routes as soon as all ports are there. A device that has none after 15 seconds ends its
    // session.
    void startSetup();

    // True when one of them went.
    bool removeRoutes();

    void listChanged() override;

private:
    void onTimer (Tarv::BTimer*) override;
    bool setupPorts();
    bool addRoutes();
    bool addRoute (MIDIAlias* from, MIDIAlias* to);
    void giveUp();
    void endSetup();

    struct Link
    {
        const TCP_MIDI_Transceiver* key;
        std::weak_ptr<TCP_MIDI_Transceiver> session;
        Peer peer;
    };

    std::shared_ptr<TCP_MIDI_Transceiver> getNewestSession() const;

    NetMidiManagerImpl& manager;

    mutable std::mutex lock; // Guards what follows. Nothing is called while it is held.
    std::vector<Link> links; // newest last
    Peer lastPeer;
    std::optional<End> lastEnd;
    Tarv::BString virtualPortName;
    std::vector<std::pair<MidiDeviceBase*, std::weak_ptr<MidiDeviceBase>>> openPorts;

    double setupStart = 0;
    Tarv::BTimer refreshTimer;
};

} // namespace Tr
