#pragma once

#include "midi/ports/MidiOutputBase.h"
#include "midi/serial/SerialMIDIConnection.h"
#include "midi/serial/SerialMIDIPortDescriptor.h"

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <vector>

namespace Tr
{

// Sends MIDI as bytes to a serial port. A SysEx may come in pieces, and messages of other senders between
// them: those go out first, and the SysEx when it is whole.
class SerialMIDIOutput : public MidiOutputBase, public SerialMIDIConnection
{
public:
    explicit SerialMIDIOutput (const SerialMIDIPortDescriptor& descriptor);
    ~SerialMIDIOutput() override;

    bool send (const MIDIMessage& message) override;

private:
    bool openImpl (Tarv::BStringList* messages) override;
    void closeImpl (int64_t oldHandle) override;
    bool write (const uint8_t* bytes, size_t count);

    std::mutex sysExLock;       // for moments only, never while the port is written to
    std::vector<uint8_t> sysEx; // what came so far of one that has not ended
};

} // namespace Tr
