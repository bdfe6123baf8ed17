#pragma once

#include "foundation/Published.h"
#include "midi/ports/MidiOutputBase.h"
#include "platform/midi_ports.h"

#include <cstdint>
#include <memory>

namespace Tr
{

class SystemFactory;

// Sends to a device or, at a virtual port, to other programs. A device may have a slow line. Messages that it
// can't take yet wait in a queue.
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
    Tarv::Published<Line> line; // null while the port is closed
};

} // namespace Tr
