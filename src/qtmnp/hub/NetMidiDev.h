#pragma once

#include "foundation/BString.h"
#include "foundation/ListenerList.h"
#include "netmidi/PeerPort.h"
#include "platform/lock.h"
#include "qtmnp/hub/DisconnectReasons.h"
#include "qtmnp/session/MIDI_Port.h"
#include "qtmnp/session/TCP_MIDI_Transceiver.h"
#include "qtmnp/wire/NetMidiIdentity.h"

#include <memory>
#include <optional>
#include <utility>
#include <vector>

namespace Tr
{

class MidiDeviceBase;
class MidiManagerDev;
class NetMidiDevInput;
class NetMidiManagerImpl;

// What a connected peer is on this computer: a MIDI input and a MIDI output, and his virtual port.
//
// The manager makes devices and keeps them until its own end; a peer that comes back gets his old one.
class NetMidiDev : public MIDI_Port, public std::enable_shared_from_this<NetMidiDev>, private PeerPort::Owner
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
    Tarv::BString portName (bool isInput) const;
    Tarv::BString portId() const;

    const PeerKey key;

    // --- Sessions. The device goes by its newest one and is active while that stands. --------------------

    struct End
    {
        Peer peer;
        DisconnectCode code;
        Tarv::BString reason;
    };

    void join (const std::shared_ptr<TCP_MIDI_Transceiver>&, const Peer&);

    // False when it is not the session of this device: then nothing changes.
    bool leave (const TCP_MIDI_Transceiver&, const End&);

    // The session that stands makes way for the next one of the peer. While the result lives, the device
    // stays active in between, and its ports open: what the peer plays first in the new one would be lost
    // otherwise.
    std::shared_ptr<void> keepOpen();

    bool isActive() const;
    Peer getPeer() const; // of the newest session

    // --- MIDI from the peer, and to it: see forwardMidi. -------------------------------------------------

    void sendMidi (const uint8_t* bytes, int length) override;

    void sendOsc (const uint8_t*, int) override {}

    void catchUp() override;

    void endNotes(); // that the peer has left on

    // --- Its ports in the MIDI manager ------------------------------------------------------------------

    // Empty entries were never listed.
    PeerPort::Ends findEntries() const;

    // For the ports, as they open and close.
    void addPort (MidiDeviceBase&);
    void removePort (MidiDeviceBase*);
    Tarv::ListenerList<NetMidiDevInput> inputs;

    void closePorts();

    // Tells it how the connection stands.
    void updatePeerPort();
    PeerPort::State describeConnection() const;

    PeerPort peerPort;

private:
    using OpenPorts = std::vector<std::shared_ptr<MidiDeviceBase>>;
    OpenPorts listOpenPorts() const REQUIRES (lock); // The newest first.

    PeerPort::Ends findOwnPorts() override;
    void portsReady() override;
    void portsMissing() override;
    void portsGone() override;

    NetMidiManagerImpl& manager;

    mutable Mutex lock; // Nothing is called while it is held.
    std::weak_ptr<TCP_MIDI_Transceiver> session GUARDED_BY (lock);
    const TCP_MIDI_Transceiver* sessionKey GUARDED_BY (lock) = nullptr; // null: none stands
    int openKeepers GUARDED_BY (lock) = 0;
    Peer lastPeer GUARDED_BY (lock);
    std::optional<End> lastEnd GUARDED_BY (lock); // until the listeners know
    std::vector<std::pair<MidiDeviceBase*, std::weak_ptr<MidiDeviceBase>>> openPorts GUARDED_BY (lock);
};

} // namespace Tr
