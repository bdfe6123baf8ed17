#pragma once

#include "midi/ports/MidiInputBase.h"
#include "midi/winmm/WinInputOpening.h"

#include <cstdint>
#include <memory>

namespace Tr
{

// An input of one of the computer's MIDI devices.
class MidiInputWin : public MidiInputBase
{
public:
    using MidiInputBase::MidiInputBase;
    ~MidiInputWin() override;

private:
    bool openImpl (Tarv::BStringList* messages) override;
    void closeImpl (int64_t oldHandle) override;
    WinInputOpening::Receiver makeReceiver();

    std::unique_ptr<WinInputOpening, Tarv::BThread::Deleter> opening; // guarded by `lock`
};

} // namespace Tr
