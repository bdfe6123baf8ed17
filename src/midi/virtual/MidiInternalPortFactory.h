#pragma once

#include "midi/ports/MidiDeviceFactory.h"
#include "midi/ports/MidiManager.h"

#include <cstdint>
#include <memory>

namespace Tr
{

// MIDI ports that exist only inside this program. None is created yet, so the family lists none.
class MidiInternalPortFactory : public MidiDeviceFactory
{
public:
    static MidiInternalPortFactory* instance();
    ~MidiInternalPortFactory() override;

    int32_t typeCode() const override;
    Tarv::BString typeName (bool isInput) const override;
    std::unique_ptr<MidiDeviceBase> createPort (const MidiDeviceDescriptor& descriptor) override;

private:
    void enumerate (bool isInput, Descriptors& list) override;
};

// Joins the family to the MIDI manager.
class MidiInternalPort_MMInit : public MidiManagerInitializer
{
public:
    void onManagerReady() override
    {
        MidiManager::getExisting()->addFactory (MidiInternalPortFactory::instance());
    }
};

} // namespace Tr
