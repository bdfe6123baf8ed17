#include "midi/system/SystemFactory.h"

#include "midi/system/SystemInput.h"
#include "midi/system/SystemOutput.h"

namespace Tr
{

std::unique_ptr<MidiDeviceBase> SystemFactory::createPort (const MidiDeviceDescriptor& descriptor)
{
    if (descriptor.isInput)
        return std::make_unique<SystemInput> (descriptor.clone(), *this);
    return std::make_unique<SystemOutput> (descriptor.clone(), *this);
}

} // namespace Tr
