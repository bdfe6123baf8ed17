#pragma once

#include "foundation/Published.h"
#include "midi/ports/MidiOutputBase.h"
#include "platform/midi_ports.h"

#include <cstdint>
#include <memory>

namespace Tr
{

class SystemFactory;

// What a device or, at a virtual port, other programs hear. A device may be a slow line: what it can't have
// yet waits in a queue.
class SystemOutput final : public MidiOutputBase, private platform::MidiPort::Receiver
{
public:
    SystemOutput (std::unique_ptr<MidiDeviceDescriptor> portDescriptor, SystemFactory& factory);
    ~SystemOutput() override;

    bool send (const MIDIMessage& message) override;

private:
    class Line;

    bool openImpl (Tarv::BStringList* messages) override;
    void closeImpl (int64_t oldHandle) override;

    void received (const uint8_t*, size_t, int64_t) override {}

    void dataLost() override {}

    void lost() override;

    void abandoned() override {}

    SystemFactory& family;
    Tarv::Published<Line> line; // while it is open
};

} // namespace Tr
