#include "qtmnp/hub/NetMidiDevPorts.h"

#include "foundation/BStringList.h"
#include "qtmnp/hub/NetMidiDevices.h"

namespace Tr
{

namespace
{

NetMidiDev& toDevice (int64_t handle)
{
    return *reinterpret_cast<NetMidiDev*> (handle);
}

// The index of a device in the list of its family can change, so the port finds its device by the id.
std::shared_ptr<NetMidiDev> findActiveDevice (const NetMidiDevices& devices,
                                              const MidiDeviceDescriptor& descriptor,
                                              Tarv::BStringList* messages)
{
    auto device = devices.findById (descriptor.interfaceId);
    if (device != nullptr && device->isActive())
        return device;
    if (messages != nullptr)
        messages->list.add (descriptor.isInput ? "Cannot open MIDI IN network device."
                                               : "Cannot open MIDI OUT network device.");
    return nullptr;
}

} // namespace

NetMidiDevInput::NetMidiDevInput (std::unique_ptr<MidiDeviceDescriptor> descriptor,
                                  const NetMidiDevices& all) :
    MidiInputBase (std::move (descriptor)),
    devices (all)
{
}

NetMidiDevInput::~NetMidiDevInput()
{
    close();
}

bool NetMidiDevInput::openImpl (Tarv::BStringList* messages)
{
    const auto device = findActiveDevice (devices, *getDescriptor(), messages);
    if (device == nullptr)
        return false;
    handle = reinterpret_cast<int64_t> (device.get());
    device->addPort (*this);
    device->inputs.add (this);
    return true;
}

void NetMidiDevInput::closeImpl (int64_t oldHandle)
{
    toDevice (oldHandle).inputs.remove (this);
    toDevice (oldHandle).removePort (this);
}

NetMidiDevOutput::NetMidiDevOutput (std::unique_ptr<MidiDeviceDescriptor> descriptor,
                                    const NetMidiDevices& all) :
    MidiOutputBase (std::move (descriptor)),
    devices (all)
{
}

NetMidiDevOutput::~NetMidiDevOutput()
{
    close();
}

bool NetMidiDevOutput::openImpl (Tarv::BStringList* messages)
{
    const auto device = findActiveDevice (devices, *getDescriptor(), messages);
    if (device == nullptr)
        return false;
    handle = reinterpret_cast<int64_t> (device.get());
    device->addPort (*this);
    return true;
}

void NetMidiDevOutput::closeImpl (int64_t oldHandle)
{
    toDevice (oldHandle).removePort (this);
}

bool NetMidiDevOutput::send (const MIDIMessage& message)
{
    const auto device = handle.load();
    if (device != 0)
        toDevice (device).forwardMidi (message.data, message.length);
    return device != 0;
}

} // namespace Tr
