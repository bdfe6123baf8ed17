#pragma once

#include "midi/ports/MidiDeviceFactory.h"

#include <cstdint>
#include <memory>

namespace Tr
{

// The computer's own MIDI devices.
class MidiWinFactory : public MidiDeviceFactory
{
public:
    static MidiWinFactory* instance();
    static MidiWinFactory* getExisting();
    ~MidiWinFactory() override;

    int32_t typeCode() const override;
    Tarv::BString typeName (bool isInput) const override;
    std::unique_ptr<MidiDeviceBase> createPort (const MidiDeviceDescriptor& descriptor) override;

private:
    void enumerate (bool isInput, Descriptors& list) override;
};

} // namespace Tr
