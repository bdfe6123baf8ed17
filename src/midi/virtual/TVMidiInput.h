#pragma once

#include "midi/ports/MidiInputBase.h"

#include <cstdint>

namespace Tr
{

// The side of a virtual port that other programs write to.
class TVMidiInput : public MidiInputBase
{
public:
    using MidiInputBase::MidiInputBase;
    ~TVMidiInput() override;

private:
    bool openImpl (Tarv::BStringList* messages) override;
    void closeImpl (int64_t oldHandle) override;
    void received (const uint8_t* data, uint32_t length);
};

} // namespace Tr
