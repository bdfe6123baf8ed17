#pragma once

#include "foundation/BTimer.h"
#include "foundation/Published.h"
#include "midi/ports/MidiOutputBase.h"
#include "platform/midi_ports.h"

#include <atomic>
#include <cstdint>
#include <memory>

namespace Tr
{

class SystemFactory;

// What a device or, at a virtual port, other programs hear.
class SystemOutput final : public MidiOutputBase,
                           private platform::MidiPort::Receiver,
                           private Tarv::BTimer::Listener
{
public:
    SystemOutput (std::unique_ptr<MidiDeviceDescriptor> portDescriptor, SystemFactory& factory);
    ~SystemOutput() override;

    bool send (const MIDIMessage& message) override;

private:
    bool openImpl (Tarv::BStringList* messages) override;
    void closeImpl (int64_t oldHandle) override;

    void received (const uint8_t*, size_t, int64_t) override {}

    void dataLost() override {}

    void lost() override;

    void abandoned() override {}

    void onTimer (Tarv::BTimer* timer) override;

    SystemFactory& family;
    Tarv::Published<platform::MidiPort> port; // while it is open

    // Who sends calls nobody, so a timer tells of a long message that found no room.
    std::atomic<int> refusedLength{ 0 };
    Tarv::BTimer reportTimer;
};

} // namespace Tr
