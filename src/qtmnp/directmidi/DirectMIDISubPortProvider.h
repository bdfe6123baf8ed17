#pragma once

#include "foundation/AutoDelete.h"
#include "foundation/BTimer.h"
#include "midi/ports/MidiDeviceListListener.h"
#include "platform/lock.h"
#include "qtmnp/directmidi/OfferedPorts.h"
#include "qtmnp/session/TCP_MIDI_Transceiver.h"

#include <map>
#include <memory>
#include <set>
#include <vector>

namespace Tr
{

class MidiDeviceBridge;

// Offers the MIDI ports of this computer to peers, and opens those that a peer requests. A peer sees neither
// its own ports nor the virtual ports of other peers. It can open only what it sees.
//
// Thread-safe.
class DirectMIDISubPortProvider : public Tarv::AutoDelete,
                                  private MidiDeviceListListener,
                                  private TCP_MIDI_Transceiver::Listener,
                                  private TCP_MIDI_Transceiver::SubPortListener,
                                  private QTMNP_SubPort::Listener,
                                  private Tarv::BTimer::Listener
{
public:
    static DirectMIDISubPortProvider* instance();
    static DirectMIDISubPortProvider* getExisting();

    DirectMIDISubPortProvider();
    ~DirectMIDISubPortProvider() override;

    // Begins to answer peers. Call this at each start of the MIDI manager.
    void start();

    // From now on, the ports of this family aren't offered.
    void excludeFamily (int32_t typeCode);

private:
    using Session = std::shared_ptr<TCP_MIDI_Transceiver>;

    OfferedPorts listPorts() const;
    static OfferedPorts selectFor (const TCP_MIDI_Transceiver& peer, OfferedPorts);
    void publish (const std::vector<Session>&) const;
    void refreshAllBridges();
    std::shared_ptr<MidiDeviceBridge> findBridge (const QTMNP_SubPort&) const;
    void removeSubscriber (TCP_MIDI_Transceiver&);

    void subPortListSubscription (TCP_MIDI_Transceiver&, int type, bool subscribe) override;
    void subPortOpenRequested (QTMNP_SubPort&, uint16_t directions) override;
    void connectionStateChanged (TCP_MIDI_Transceiver*) override;
    void connectionDestroyed (TCP_MIDI_Transceiver*) override;

    void subPortDisconnected (QTMNP_SubPort&, int reason) override;
    void subPortDetached (QTMNP_SubPort&) override;

    void listChanged() override { listTimer.start(); }

    void onTimer (Tarv::BTimer*) override;

    mutable Mutex lock; // Nothing is called while it is held.
    std::set<int32_t> excludedFamilies GUARDED_BY (lock);
    std::map<TCP_MIDI_Transceiver*, std::weak_ptr<TCP_MIDI_Transceiver>> subscribers GUARDED_BY (lock);
    std::map<const QTMNP_SubPort*, std::shared_ptr<MidiDeviceBridge>> bridges GUARDED_BY (lock);

    Tarv::BTimer listTimer;
};

} // namespace Tr
