#pragma once

#include "midi/ports/MidiOutputBase.h"

#include <cstdint>

namespace Tr
{

// The side of a virtual port that other programs read.
class TVMidiOutput : public MidiOutputBase
{
public:
    using MidiOutputBase::MidiOutputBase;
    ~TVMidiOutput() override;

    bool send (const MIDIMessage& message) override;

private:
    bool openImpl (Tarv::BStringList* messages) override;
    void closeImpl (int64_t oldHandle) override;
};

} // namespace Tr
