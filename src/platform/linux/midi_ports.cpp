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

// The devices of both directions, kept up to date.
class Devices
{
public:
    static Devices& instance()
    {
        static auto* const devices = new Devices(); // Never deleted: JACK may still call at exit.
        return *devices;
    }

    const MidiDeviceList& list (bool inputs) const { return inputs ? inputList : outputList; }

    Callee<std::function<void()>> changed;

private:
    Devices()
    {
        auto& midi = JackMidi::instance();
        midi.setPortsChanged (
            [this] (bool isDeviceLost)
            {
                // A device that was away for a moment only must be opened again as well.
                if (update() || isDeviceLost)
                    changed.call ([] (const auto& tell) { tell(); });
            });
        if (midi.isConnected())
            update();
    }

    bool update()
    {
        const std::lock_guard hold (updating);
        auto& midi = JackMidi::instance();
        const bool areInputsNew = inputList.update (midi.physicalPorts (true));
        const bool areOutputsNew = outputList.update (midi.physicalPorts (false));
        return areInputsNew || areOutputsNew;
    }

    std::mutex updating; // so that an older list never replaces a newer one
    MidiDeviceList inputList, outputList;
};

} // namespace

std::vector<MidiDevice> listMidiDevices (bool inputs)
{
    return Devices::instance().list (inputs).present();
}

void setMidiDevicesChanged (std::function<void()> function)
{
    Devices::instance().changed.set (std::move (function));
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
    const auto device = Devices::instance().list (direction == Direction::receiving).find (deviceId);
    if (! device)
    {
        error = "The device is not there.";
        return nullptr;
    }

    static std::atomic<unsigned> lastNumber{ 0 };
    const auto name = device->name + " (device " + std::to_string (++lastNumber) + ")";
    const auto own = std::make_shared<JackPort> (direction, name, device->jackName);
    std::unique_ptr<MidiPort> port (new MidiPort (own));
    if (own->isLive() || own->isLost())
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
