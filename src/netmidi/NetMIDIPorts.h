#pragma once

#include "midi/ports/MidiDeviceDescriptor.h"
#include "midi/ports/MidiInputBase.h"
#include "midi/ports/MidiOutputBase.h"

#include <memory>

namespace Tr
{

class NetMIDIDeviceBase;

// One of the two MIDI ports of a network device, which stands for one peer to its end.
class NetMIDIPortDescriptor : public MidiDeviceDescriptor
{
public:
    // Names the port as the device is called now. With the family's lock held.
    NetMIDIPortDescriptor (bool isInputPort, NetMIDIDeviceBase& ownDevice);

    std::unique_ptr<MidiDeviceDescriptor> clone() const override;

    std::shared_ptr<NetMIDIDeviceBase> getDevice() const; // null when it has gone

private:
    std::weak_ptr<NetMIDIDeviceBase> device;
};

// What both ports share. A port opens at once, but with the connection when that is being made.
template <typename Base>
class NetMIDIPort : public Base
{
public:
    using Base::Base;

    ~NetMIDIPort() override { this->close(); }

protected:
    std::shared_ptr<NetMIDIDeviceBase> getDevice() const;

    bool openImpl (Tarv::BStringList* messages) override;
    void closeImpl (int64_t oldHandle) override;
    void descriptorChanged (const MidiDeviceDescriptor& old) override;
};

// What a peer plays. The device hands over what it receives.
class NetMIDIInput : public NetMIDIPort<MidiInputBase>
{
public:
    using NetMIDIPort::NetMIDIPort;
};

// What is played to a peer.
class NetMIDIOutput : public NetMIDIPort<MidiOutputBase>
{
public:
    using NetMIDIPort::NetMIDIPort;

    bool send (const MIDIMessage& message) override;
};

} // namespace Tr
