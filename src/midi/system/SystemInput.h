#pragma once

#include "midi/ports/MidiInputBase.h"
#include "platform/midi_ports.h"

#include <atomic>
#include <cstdint>
#include <memory>

namespace Tr
{

class SystemFactory;

// Receives what a device or, at a virtual port, other programs play.
class SystemInput final : public MidiInputBase, private platform::MidiPort::Receiver
{
public:
    SystemInput (std::unique_ptr<MidiDeviceDescriptor> portDescriptor, SystemFactory& factory);
    ~SystemInput() override;

private:
    bool openImpl (Tarv::BStringList* messages) REQUIRES (lock) override;
    void closeImpl (int64_t oldHandle) REQUIRES (lock) override;
    void onOpened() override;

    void received (const uint8_t* data, size_t length, int64_t time) override;
    void dataLost() override;
    void lost() override;
    void abandoned() override;

    SystemFactory& family;
    std::atomic<bool> isLost{ false }; // may be set while the port is still being opened
    std::shared_ptr<platform::MidiPort> port GUARDED_BY (lock); // null while it is closed
};

} // namespace Tr
