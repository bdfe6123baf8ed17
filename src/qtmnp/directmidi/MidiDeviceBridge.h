#pragma once

#include "foundation/BTimer.h"
#include "foundation/WorkInTurn.h"
#include "midi/ports/MIDIDeviceRequester.h"
#include "midi/ports/MIDIMessageListener.h"
#include "midi/ports/MidiManagerDeviceControlListener.h"
#include "qtmnp/directmidi/OfferedPorts.h"
#include "qtmnp/session/QTMNP_SubPort.h"

#include <atomic>
#include <memory>

namespace Tr
{

class MIDIAlias;

// The answer to a peer that has requested a port.
struct BridgeAnswer
{
    // The state of one direction.
    enum Progress
    {
        notRequested,
        notOffered,
        gone,
        opening, // or will be tried again
        open
    };

    static BridgeAnswer decide (Progress in, Progress out);

    uint16_t granted = 0;
    uint8_t reason = 0;   // why nothing was granted
    bool isFinal = false; // nothing was granted, and nothing will be
};

// Connects a port of this computer to the sub-port through which a peer uses it. Keeps the port open as long
// as the peer wants it.
//
// Thread-safe. Its work is done one piece at a time. Every callback holds a shared pointer to the bridge.
class MidiDeviceBridge : public std::enable_shared_from_this<MidiDeviceBridge>,
                         private MIDIDeviceRequester,
                         private MIDIMessageListener,
                         private MidiManagerDeviceControlListener,
                         private QTMNP_SubPort::MessageListener,
                         private Tarv::BTimer::Listener
{
public:
    explicit MidiDeviceBridge (QTMNP_SubPort&);
    ~MidiDeviceBridge() override;

    // Sets the port behind the sub-port. Null: the peer doesn't see the port any more.
    void setPort (const OfferedPort*, bool tellPeer);

    // Answers a peer that has requested the port. If the port takes time to open, this waits for up to 30 ms.
    void serveOpenRequest();

    // Opens and closes ports, depending on what the peer wants now.
    void update();

    // Closes the ports for good.
    void close();

private:
    struct Side
    {
        const bool isInput;
        const uint16_t direction;
        std::atomic<MidiManagerDev*> offered{ nullptr };
        std::atomic<MidiManagerDev*> entry{ nullptr }; // the one in use
        std::atomic<MIDIAlias*> alias{ nullptr };      // through which `entry` is used
    };

    class FromPeer;

    template <typename Work>
    void runInTurn (Work&&);
    void adjustPorts();
    void hold (Side&);
    void release (Side&);
    void checkClosed (Side&, bool isLate);
    void startTimer (int firstDelay);
    void answer (bool isAsked);
    BridgeAnswer::Progress look (const Side&) const;

    void playToPort (MIDIMessage&);
    void receive (MIDIAlias*, MIDIMessage&, bool& goOn) override;

    int priority() const override { return 4; }

    void subPortData (QTMNP_SubPort&, const uint8_t* bytes, int length) override;
    void subPortEndsNotes() override;
    void subPortCatchesUp() override;
    void portOpened (int index, bool isInput) override;
    void portClosed (int index, bool isInput) override;
    void onTimer (Tarv::BTimer*) override;

    const std::shared_ptr<QTMNP_SubPort> subPort;
    Side in{ true, QTMNP_SubPort_In }, out{ false, QTMNP_SubPort_Out };
    std::atomic<bool> closed{ false };
    Tarv::WorkInTurn work;
    Tarv::BTimer retryTimer;
    std::shared_ptr<FromPeer> fromPeer;
};

} // namespace Tr
