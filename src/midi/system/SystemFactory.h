#pragma once

#include "foundation/BString.h"
#include "midi/ports/MidiDeviceFactory.h"
#include "platform/midi_ports.h"

#include <memory>

namespace Tr
{

// A family whose ports are those of the computer. Its port objects are SystemInput and SystemOutput.
class SystemFactory : public MidiDeviceFactory
{
public:
    std::unique_ptr<MidiDeviceBase> createPort (const MidiDeviceDescriptor& descriptor) override;

    // For the ports: what the descriptor names, for one of them at a time. Null when that fails; then `error`
    // is the text for the user, if there is one.
    virtual std::shared_ptr<platform::MidiPort> openPort (const MidiDeviceDescriptor& descriptor,
                                                          Tarv::BString& error) = 0;
};

} // namespace Tr
