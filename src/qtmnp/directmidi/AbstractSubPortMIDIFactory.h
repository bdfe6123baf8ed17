#pragma once

#include "foundation/BTimer.h"
#include "foundation/WorkInTurn.h"
#include "midi/ports/MidiDeviceFactory.h"
#include "platform/lock.h"
#include "qtmnp/directmidi/RemoteSubPort.h"
#include "qtmnp/hub/NetMidiConnectionListener.h"
#include "qtmnp/session/TCP_MIDI_Transceiver.h"

#include <atomic>

namespace Tr
{

class MidiManagerDev;

// The family of the MIDI ports that peers have opened for this program: an input and an output for the open
// directions of each of their sub-ports. It also keeps their virtual ports and routes up to date, 30 ms after
// the last change.
//
// Any thread may call everything. Events of sub-ports come on the threads of their sessions.
class AbstractSubPortMIDIFactory : public MidiDeviceFactory,
                                   protected QTMNP_SubPort::Listener,
                                   private TCP_MIDI_Transceiver::Listener,
                                   private TCP_MIDI_Transceiver::SubPortListener,
                                   private NetMidiConnectionListener,
                                   private Tarv::BTimer::Listener
{
public:
    // Joins the MIDI manager. While that is stopped it is only noted down, for the manager's next start.
    void start();
    void stop();

    bool isStarted() const { return started; }

    bool isStartDeferred() const { return startDeferred; }

    // After a change of these, call syncAllConnections.
    std::atomic<bool> virtualPortMode{ false };
    std::atomic<bool> directRouteMode{ false };

    void syncAllConnections();

    // This port of the peer is to be opened as soon as he is there.
    void expect (const PeerKey&, const Tarv::BString& portName);

    // Gathers changes; with `refresh` the MIDI manager also lists the ports anew.
    void notifyChanged (bool refresh);

    // The own port of an open direction in the tables of the MIDI manager, or null.
    MidiManagerDev* findPort (const QTMNP_SubPort&, bool isInput) const;

    // Whether a port that is not open will be opened again.
    virtual bool isExpectedBack (const RemoteSubPort&) const { return false; }

    std::unique_ptr<MidiDeviceBase> createPort (const MidiDeviceDescriptor&) override;

protected:
    AbstractSubPortMIDIFactory();
    ~AbstractSubPortMIDIFactory() override;

    // For the destructor of the concrete family.
    void shutDown();

    void enumerate (bool isInput, Descriptors&) override;

    void subPortDetached (QTMNP_SubPort&) override;
    void subPortConnected (QTMNP_SubPort&) override;
    void subPortDisconnected (QTMNP_SubPort&, int reason) override;

    using RemotePorts = std::vector<std::shared_ptr<RemoteSubPort>>;
    RemotePorts getRemotePorts() const; // also of those that are expected back
    std::shared_ptr<RemoteSubPort> obtainRemotePort (const PeerKey&, const Tarv::BString& name);

    int namingMode = 0;

private:
    void leaveSessions();
    void forEachSubPort (const std::function<void (QTMNP_SubPort&)>&) const;

    void subPortAdded (QTMNP_SubPort&) override;
    void connectionStateChanged (const NetMidiIdentity&, ConnectionKind, SessionState) override;
    void connectionDestroyed (TCP_MIDI_Transceiver*) override;
    void onTimer (Tarv::BTimer*) override;

    mutable Mutex remotePortsLock;
    RemotePorts remotePorts GUARDED_BY (remotePortsLock);
    Tarv::WorkInTurn updates; // of these, so that none goes that is just being opened

    std::atomic<bool> started{ false }, startDeferred{ false };
    Tarv::BTimer changeTimer;
};

// The thread for all timers of Direct MIDI: their work may wait for ports and for slow peers.
extern const char* const directMidiThread;

} // namespace Tr
