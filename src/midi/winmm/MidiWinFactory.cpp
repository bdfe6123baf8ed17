#include "midi/winmm/MidiWinFactory.h"

#include "foundation/Singleton.h"
#include "midi/ports/TypeCodes.h"
#include "midi/winmm/MidiInputWin.h"
#include "midi/winmm/MidiOutputWin.h"
#include "midi/winmm/WinDevices.h"

namespace Tr
{

static constinit Tarv::Singleton<MidiWinFactory> theFactory{ "MidiWinFactory" };

MidiWinFactory* MidiWinFactory::instance()
{
    return theFactory.get();
}

MidiWinFactory* MidiWinFactory::getExisting()
{
    return theFactory.getExisting();
}

MidiWinFactory::~MidiWinFactory()
{
    theFactory.deleted (this);
    leaveManager();
}

int32_t MidiWinFactory::typeCode() const
{
    return TypeCode::MIDI;
}

Tarv::BString MidiWinFactory::typeName (bool isInput) const
{
    return isInput ? "MIDI Input" : "MIDI Output";
}

void MidiWinFactory::enumerate (bool isInput, Descriptors& list)
{
    list.clear();
    const auto count = countWinDevices (isInput);
    const auto add = [&] (int index, uint32_t id)
    {
        if (const auto device = describeWinDevice (isInput, id))
            list.add (new MidiDeviceDescriptor (this, isInput, index, device->name, device->portId,
                                                device->interfaceId));
    };

    // The first output is the system's choice among its outputs, if it has one.
    const int first = isInput ? 0 : 1;
    if (first == 1 && count > 0)
        add (0, MIDI_MAPPER);
    for (int id = 0; id < count; ++id)
        add (first + id, static_cast<uint32_t> (id));
}

std::unique_ptr<MidiDeviceBase> MidiWinFactory::createPort (const MidiDeviceDescriptor& descriptor)
{
    if (descriptor.isInput)
        return std::make_unique<MidiInputWin> (descriptor.clone());
    return std::make_unique<MidiOutputWin> (descriptor.clone());
}

} // namespace Tr
