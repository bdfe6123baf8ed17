#pragma once

#include "midi/system/SystemFactory.h"

#include <atomic>
#include <cstdint>
#include <memory>

namespace Tr
{

// The computer's MIDI devices. Asks the manager for a refresh when one came or went.
class HardwareFactory : public SystemFactory
{
public:
    static HardwareFactory* instance();
    HardwareFactory();
    ~HardwareFactory() override;

    int32_t typeCode() const override;
    Tarv::BString typeName (bool isInput) const override;
    std::shared_ptr<platform::MidiPort> openPort (const MidiDeviceDescriptor& descriptor,
                                                  Tarv::BString& error) override;

    Tarv::BString findByFormerName (bool isInput, const Tarv::BString& name) override;

private:
    void enumerate (bool isInput, Descriptors& list) override;

    std::atomic<bool> wasAtJackServer{ false };
};

} // namespace Tr
