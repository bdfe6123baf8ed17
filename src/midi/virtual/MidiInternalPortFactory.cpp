#include "midi/virtual/MidiInternalPortFactory.h"

#include "foundation/Singleton.h"
#include "midi/ports/TypeCodes.h"
#include "midi/virtual/MidiInternalPorts.h"

namespace Tr
{

static constinit Tarv::Singleton<MidiInternalPortFactory> internalPortFactory{ "MidiInternalPortFactory" };

MidiInternalPortFactory* MidiInternalPortFactory::instance()
{
    return internalPortFactory.get();
}

MidiInternalPortFactory::~MidiInternalPortFactory()
{
    internalPortFactory.deleted (this);
    leaveManager();
}

int32_t MidiInternalPortFactory::typeCode() const
{
    return TypeCode::IntM;
}

Tarv::BString MidiInternalPortFactory::typeName (bool isInput) const
{
    return isInput ? "Internal Input" : "Internal Output";
}

void MidiInternalPortFactory::enumerate (bool, Descriptors& list)
{
    list.clear();
}

std::unique_ptr<MidiDeviceBase> MidiInternalPortFactory::createPort (const MidiDeviceDescriptor& descriptor)
{
    if (descriptor.isInput)
        return std::make_unique<MidiInternalInput> (descriptor.clone());
    return std::make_unique<MidiInternalOutput> (descriptor.clone());
}

} // namespace Tr
