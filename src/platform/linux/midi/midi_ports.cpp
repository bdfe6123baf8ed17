#include "platform/midi_ports.h"

#include "platform/linux/midi/alsa_midi.h"
#include "platform/linux/midi/jack_midi.h"
#include "platform/linux/midi/midi_delivery.h"
#include "platform/lock.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <optional>
#include <utility>

namespace platform
{

namespace
{

std::optional<AlsaDevice> findAlsaDevice (const std::string& id)
{
    const auto devices = AlsaMidi::instance().devices();
    for (const auto& device : *devices)
        if (device.id == id)
            return device;
    return std::nullopt;
}

// Returns the JACK name of a device that the server has opened for itself. Empty if it hasn't.
std::string findRawPort (bool isInput, const AlsaDevice& device)
{
    for (const auto& port : JackMidi::instance().rawPorts (isInput))
        if (port.card == device.record.card && port.device == device.rawDevice()
            && port.port == device.rawPort())
            return port.jackName;
    return {};
}

// Changes of the server's devices are reported on the thread "ALSA", too, as those of the sequencer are.
void listenToServer()
{
    [[maybe_unused]] static const bool isDone = []
    {
        JackMidi::instance().setPortsChanged ([] { AlsaMidi::instance().tellOfDevices(); });
        return true;
    }();
}

} // namespace

// --- Devices ------------------------------------------------------------------------------------------

std::vector<MidiDevice> listMidiDevices (bool inputs)
{
    listenToServer();
    std::vector<MidiDevice> result;
    const auto devices = AlsaMidi::instance().devices();
    for (const auto& device : *devices)
        if (inputs ? device.isInput : device.isOutput)
            result.push_back (device);
    for (const auto& device : JackMidi::instance().devices (inputs))
        result.push_back (device);
    return result;
}

void setMidiDevicesChanged (std::function<void()> function)
{
    listenToServer();
    AlsaMidi::instance().setDevicesChanged (std::move (function));
}

bool isFormerDeviceName (const std::string& deviceId, const std::string& name)
{
    const auto device = findAlsaDevice (deviceId);
    return device && isFormerName (*device, name);
}

MidiState midiState()
{
    const auto state = AlsaMidi::instance().state();
    return state != MidiState::there && JackMidi::instance().isConnected() ? MidiState::there : state;
}

bool isAtJackServer()
{
    return JackMidi::instance().isConnected();
}

std::string midiClientName()
{
    return JackMidi::instance().clientName();
}

// --- Ports --------------------------------------------------------------------------------------------

MidiPort::MidiPort (std::shared_ptr<AlsaPort> atAlsa, std::shared_ptr<JackPort> atJack) :
    alsa (std::move (atAlsa)),
    jack (std::move (atJack))
{
    if (alsa != nullptr && jack != nullptr)
    {
        alsa->setTwin (jack);
        jack->setTwin (alsa);
    }
    if (alsa != nullptr)
        MidiDelivery::instance().add (alsa);
    if (jack != nullptr)
    {
        MidiDelivery::instance().add (jack);
        JackMidi::instance().add (jack);
    }
}

MidiPort::~MidiPort()
{
    setReceiver (nullptr);
    if (jack != nullptr)
    {
        MidiDelivery::instance().remove (jack);
        JackMidi::instance().remove (jack);
    }
    if (alsa != nullptr)
    {
        MidiDelivery::instance().remove (alsa);
        AlsaMidi::instance().remove (alsa);
    }
}

std::unique_ptr<MidiPort> MidiPort::makeVirtual (Direction direction, const std::string& name,
                                                 bool isInstrument, int wantedNumber)
{
    listenToServer();
    // In a JACK client, a sending and a receiving port can't have the same name.
    const auto jackName = direction == Direction::sending ? name : name + " (play)";
    const auto atAlsa = std::make_shared<AlsaPort> (direction, name, isInstrument, wantedNumber);
    std::unique_ptr<MidiPort> port (
        new MidiPort (atAlsa, std::make_shared<JackPort> (direction, jackName, "", isInstrument)));
    AlsaMidi::instance().add (atAlsa);
    return port;
}

std::unique_ptr<MidiPort> MidiPort::connect (Direction direction, const std::string& deviceId,
                                             std::string& error)
{
    const bool isInput = direction == Direction::receiving;
    const auto device = findAlsaDevice (deviceId);
    auto jackName =
        device ? findRawPort (isInput, *device) : JackMidi::instance().portOfDevice (isInput, deviceId);
    if (! device && jackName.empty())
    {
        error = "The device is not there.";
        return nullptr;
    }

    if (jackName.empty())
    {
        const auto own = std::make_shared<AlsaPort> (direction, device->name, *device);
        std::unique_ptr<MidiPort> port (new MidiPort (own, nullptr));
        const int result = AlsaMidi::instance().add (own);
        if (result == 0)
            return port;
        // EAGAIN: the other program uses the device without the sequencer.
        error =
            result == EBUSY || result == EAGAIN ? "Another program uses the device." : std::strerror (result);
        return nullptr;
    }

    static std::atomic<unsigned> lastNumber{ 0 };
    const auto name = (device ? device->name : jackName) + " (device " + std::to_string (++lastNumber) + ")";
    const auto own = std::make_shared<JackPort> (direction, name, std::move (jackName));
    std::unique_ptr<MidiPort> port (new MidiPort (nullptr, own));
    if (JackMidi::instance().waitForDevice (*own))
        return port;
    error = "The JACK server did not connect the device.";
    return nullptr;
}

void MidiPort::setReceiver (Receiver* receiver) const
{
    if (alsa != nullptr)
        alsa->setReceiver (receiver);
    if (jack != nullptr)
        jack->setReceiver (receiver);
    MidiDelivery::instance().wake(); // if the device is gone already, the new receiver must be told
}

bool MidiPort::send (const uint8_t* data, size_t length, int64_t time) const
{
    if (jack == nullptr)
        return alsa->send (data, length, time);
    if (alsa == nullptr)
        return jack->send (data, length, time);

    const Lock hold (sendLock);
    return alsa->hasRoom (length) && jack->hasRoom (length) && alsa->send (data, length, time)
           && jack->send (data, length, time);
}

void MidiPort::breakOff() const
{
    if (alsa != nullptr)
        alsa->breakOff();
}

} // namespace platform
