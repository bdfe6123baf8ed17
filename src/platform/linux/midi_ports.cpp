#include "platform/midi_ports.h"

#include "platform/linux/jack_midi.h"
#include "platform/linux/midi_delivery.h"
#include "platform/linux/midi_device_list.h"

#include <atomic>
#include <mutex>
#include <utility>

namespace platform
{

namespace
{

Callee<std::function<void()>>& devicesChanged()
{
    static auto* const changed =
        new Callee<std::function<void()>>(); // Never deleted: JACK may still call at exit.
    return *changed;
}

} // namespace

std::vector<MidiDevice> listMidiDevices (bool inputs)
{
    return JackMidi::instance().devices (inputs);
}

void setMidiDevicesChanged (std::function<void()> function)
{
    devicesChanged().set (std::move (function));
    JackMidi::instance().setPortsChanged ([] { devicesChanged().call ([] (const auto& tell) { tell(); }); });
}

bool hasMidiServer()
{
    return JackMidi::instance().isConnected();
}

std::string midiClientName()
{
    return JackMidi::instance().clientName();
}

MidiPort::MidiPort (std::shared_ptr<JackPort> own) : port (std::move (own))
{
    MidiDelivery::instance().add (port);
    JackMidi::instance().add (port);
}

MidiPort::~MidiPort()
{
    port->setReceiver (nullptr);
    MidiDelivery::instance().remove (port);
    JackMidi::instance().remove (port);
}

std::unique_ptr<MidiPort> MidiPort::makeVirtual (Direction direction, const std::string& name)
{
    // In a JACK client a name is unique whatever the port's direction.
    const auto own = direction == Direction::sending ? name : name + " (play)";
    return std::unique_ptr<MidiPort> (new MidiPort (std::make_shared<JackPort> (direction, own)));
}

std::unique_ptr<MidiPort> MidiPort::connect (Direction direction, const std::string& deviceId,
                                             std::string& error)
{
    const auto jackName = JackMidi::instance().portOfDevice (direction == Direction::receiving, deviceId);
    if (jackName.empty())
    {
        error = "The device is not there.";
        return nullptr;
    }

    static std::atomic<unsigned> lastNumber{ 0 };
    const auto name = jackName + " (device " + std::to_string (++lastNumber) + ")";
    const auto own = std::make_shared<JackPort> (direction, name, jackName);
    std::unique_ptr<MidiPort> port (new MidiPort (own));
    if (JackMidi::instance().waitUntilLive (*own) || own->isLost())
        return port;
    error = "The JACK server did not connect the device.";
    return nullptr;
}

void MidiPort::setReceiver (Receiver* receiver) const
{
    port->setReceiver (receiver);
    MidiDelivery::instance().wake(); // The device may have gone before.
}

bool MidiPort::send (const uint8_t* data, size_t length, int64_t time) const
{
    return port->send (data, length, time);
}

} // namespace platform
