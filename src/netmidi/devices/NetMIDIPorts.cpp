#include "netmidi/devices/NetMIDIPorts.h"

#include "foundation/BStringList.h"
#include "midi/ports/HeldNotes.h"
#include "netmidi/devices/NetMIDIDeviceBase.h"
#include "netmidi/devices/NetMIDIFactoryBase.h"

namespace Tr
{

using Tarv::BString;

NetMIDIPortDescriptor::NetMIDIPortDescriptor (bool isInputPort, NetMIDIDeviceBase& ownDevice) :
    MidiDeviceDescriptor (ownDevice.factory, isInputPort, ownDevice.serialNumber,
                          ownDevice.getPortName (isInputPort), {}, ownDevice.getPortIdentifier(), {},
                          ownDevice.factory != nullptr ? ownDevice.factory->manufacturer : BString()),
    device (ownDevice.weak_from_this())
{
}

std::unique_ptr<MidiDeviceDescriptor> NetMIDIPortDescriptor::clone() const
{
    return std::unique_ptr<MidiDeviceDescriptor> (new NetMIDIPortDescriptor (*this));
}

std::shared_ptr<NetMIDIDeviceBase> NetMIDIPortDescriptor::getDevice() const
{
    auto found = device.lock();
    return found != nullptr && found->serialNumber == index ? found : nullptr;
}

template <typename Base>
std::shared_ptr<NetMIDIDeviceBase> NetMIDIPort<Base>::getDevice() const
{
    const auto now = this->getDescriptor();
    const auto* ofDevice = dynamic_cast<const NetMIDIPortDescriptor*> (now.get());
    return ofDevice != nullptr ? ofDevice->getDevice() : nullptr;
}

template <typename Base>
bool NetMIDIPort<Base>::openImpl (Tarv::BStringList* messages)
{
    const auto device = getDevice();
    if (device == nullptr)
        return false;

    const auto addMessage = [&] (const char* pattern)
    {
        if (messages != nullptr)
            messages->list.add (BString::format (pattern, this->getDescriptor()->typeName().c_str(),
                                                 device->getVisibleName().c_str()));
    };

    // Set this before the request, so that a connection that is established right now finds the port waiting.
    this->openPending = true;
    if (! device->requestPortOpen (this->isInput(), this->weak_from_this()))
    {
        this->openPending = false;
        if (! this->isInput())
            addMessage ("cannot open %s port '%s'.");
        return false;
    }
    if (device->isConnecting())
    {
        addMessage ("opening %s port '%s' asynchronously.");
        return false;
    }
    this->handle = 1;
    return true;
}

template <typename Base>
void NetMIDIPort<Base>::closeImpl (int64_t)
{
    if (const auto device = getDevice())
        device->requestPortClose (this->isInput());
}

// If an open port now stands for another device, it is opened there too.
template <typename Base>
void NetMIDIPort<Base>::descriptorChanged (const MidiDeviceDescriptor& old)
{
    if (const auto device = getDevice();
        device != nullptr && this->isOpen() && old.index != this->getDescriptor()->index)
        device->requestPortOpen (this->isInput(), this->weak_from_this());
}

template class NetMIDIPort<MidiInputBase>;
template class NetMIDIPort<MidiOutputBase>;

bool NetMIDIOutput::send (const MIDIMessage& message)
{
    const auto device = isOpen() ? getDevice() : nullptr;
    return device != nullptr
           && (! device->takesOnlyEnds || HeldNotes::isEnding (message.data, message.length))
           && device->sendMIDI (message);
}

} // namespace Tr
