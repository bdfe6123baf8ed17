/*
 * Implements the winmm MIDI functions on top of JACK. One Devices object holds the lists of
 * physical inputs and outputs and the tables of what is open; a port change reported by JackMidi
 * refreshes the lists and then tells the callbacks of lost devices. Opening a device connects a
 * JACK port of our own and stores a WinmmInput or Output under a new handle, by which later calls
 * find it. Input arrives through the port's receiver, output goes straight to the port. Closing
 * takes the handle out first, then ends the callbacks, then removes the port.
 */
#include "platform/winmm.h"

#include "platform/linux/jack_midi.h"
#include "platform/linux/midi_device_list.h"
#include "platform/linux/midi_handles.h"
#include "platform/linux/utf16.h"
#include "platform/linux/winmm_input.h"
#include "platform/messages.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <string>

namespace platform
{

namespace
{

// Our own codes count up from 100, so refused is 101 and badArgument 104. getErrorText has them in
// one switch with MMSYSERR codes, so the values there have to differ.
enum Code : MMRESULT
{
    success = 0,
    noDevice = 100,
    refused,
    full,
    badMessage,
    badArgument
};

struct Output
{
    const uint32_t id;
    const std::shared_ptr<JackPort> port;
    const MidiCallback callback;
    const uintptr_t instance;
    // Stored by midiOutOpen after the object was added to its table, because the handle does not
    // exist earlier.
    std::atomic<uintptr_t> handle{ 0 };
    MidiCalls calls;

    // Tells the program that the device is gone. A lost device is the one reason for MOM_CLOSE
    // here; midiOutClose sends none. The handle stays in its table until the program closes it.
    void reportLoss()
    {
        calls.run ([this] { callback (handle.load(), MOM_CLOSE, instance, 0, 0); });
    }
};

// All devices and what is open of them.
struct Devices
{
    MidiDeviceList inputs, outputs;
    MidiHandles<WinmmInput> openInputs;
    MidiHandles<Output> openOutputs;

    static Devices& instance()
    {
        static auto* const devices = new Devices(); // Never deleted: others may close theirs at exit.
        return *devices;
    }

    Devices()
    {
        auto& midi = JackMidi::instance();
        midi.setPortsChanged (
            [this]
            {
                // The lists come first, since reportLosses compares the open ports with them.
                const bool isChanged = update();
                reportLosses (openInputs, inputs);
                reportLosses (openOutputs, outputs);
                // Windows hear of changed lists only, while losses are looked for at every port
                // change.
                if (isChanged)
                    postToAllWindows (WM_DEVICECHANGE, 0, 0);
            });
        if (midi.isConnected())
            update();
    }

    // A port of our own that is connected to the device; null when there is no device or no connection.
    std::shared_ptr<JackPort> connect (const MidiDeviceList& list, uint32_t id, JackPort::Direction direction)
    {
        const auto device = list.find (id);
        if (! device)
            return nullptr;

        // The number keeps several openings of one device apart, such as "Synth (device 1)" and
        // "Synth (device 2)".
        const auto number = std::to_string (++lastConnection);
        auto port = std::make_shared<JackPort> (direction, device->name + " (device " + number + ")",
                                                device->jackName);
        auto& midi = JackMidi::instance();
        midi.add (port);
        midi.publish();
        // Asked after publish. A port that is not live by then is taken back, and the caller gets
        // null as for a missing device.
        if (port->isLive())
            return port;
        midi.remove (port);
        return nullptr;
    }

    static void disconnect (const std::shared_ptr<JackPort>& port)
    {
        JackMidi::instance().remove (port);
        JackMidi::instance().publish();
    }

private:
    bool update()
    {
        const std::lock_guard hold (updating);
        auto& midi = JackMidi::instance();
        // Both lists are updated before the results are combined. In a single expression with ||
        // the outputs would be skipped whenever the inputs are new.
        const bool areInputsNew = inputs.update (midi.physicalPorts (true));
        const bool areOutputsNew = outputs.update (midi.physicalPorts (false));
        return areInputsNew || areOutputsNew;
    }

    // Looks through what is open for lost devices. The object is not taken out of its table, so
    // its handle can still be closed in the usual way afterwards.
    template <typename T>
    static void reportLosses (const MidiHandles<T>& open, const MidiDeviceList& list)
    {
        for (const auto& object : open.all())
        {
            const auto device = list.find (object->id);
            // The id has to lead to the same JACK name as the port was made for; another device
            // under this id counts as a loss.
            const bool isThere = device && device->jackName == object->port->device && object->port->isLive();
            // The result of remove decides whether the loss is reported, so a port that was not
            // there to remove causes no callback.
            if (isThere || ! JackMidi::instance().remove (object->port))
                continue;
            JackMidi::instance().publish();
            object->reportLoss();
        }
    }

    std::mutex updating; // so that an older list never replaces a newer one
    std::atomic<uint32_t> lastConnection{ 0 };
};

Devices& devices()
{
    return Devices::instance();
}

MMRESULT getCaps (const MidiDeviceList& list, uintptr_t id, MIDICAPS* caps, uint32_t size)
{
    const auto device = list.find (id);
    if (! device)
        return noDevice;
    if (caps == nullptr || size < sizeof (MIDICAPS))
        return badArgument;

    // Leaves one unit of the array for the terminator, which the copy below includes.
    auto name = toUtf16 (device->name).substr (0, std::size (caps->name) - 1);
    if (! name.empty() && (name.back() & 0xFC00) == 0xD800)
        name.pop_back(); // half a character
    std::memcpy (caps->name, name.c_str(), (name.size() + 1) * sizeof (char16_t));
    return success;
}

// Answers the two driver queries about a device's path. For the size, first is the address of a
// uint32_t. For the path, first is the buffer and second its size in bytes; a buffer that is too
// small is refused and left unchanged.
MMRESULT queryInterface (const MidiDeviceList& list, uintptr_t id, uint32_t message, uintptr_t first,
                         uintptr_t second)
{
    const auto device = list.find (id);
    if (! device)
        return noDevice;

    const auto path = toUtf16 (device->path);
    // Bytes with the terminator: a path of 10 units needs 22.
    const auto size = (path.size() + 1) * sizeof (char16_t);
    if (message == DRV_QUERYDEVICEINTERFACESIZE && first != 0)
        *reinterpret_cast<uint32_t*> (first) = static_cast<uint32_t> (size);
    else if (message == DRV_QUERYDEVICEINTERFACE && first != 0 && second >= size)
        std::memcpy (reinterpret_cast<void*> (first), path.c_str(), size);
    else
        return badArgument;
    return success;
}

// Writes the text for a code, cut to size units including the terminator. With size 5, "The device
// is not there." becomes "The " and a zero; with size 1 the text is empty.
MMRESULT getErrorText (MMRESULT code, char16_t* text, uint32_t size)
{
    if (text == nullptr || size == 0)
        return badArgument;

    const auto find = [code]() -> std::u16string
    {
        switch (code)
        {
            case success:
                return u"There is no error.";
            case MMSYSERR_ALLOCATED:
                return u"The device is in use already.";
            case MMSYSERR_INVALHANDLE:
                return u"The port is not open.";
            case noDevice:
                return u"The device is not there.";
            case refused:
                return u"The JACK server did not connect the device.";
            case full:
                return u"The device does not take so much data at once.";
            case badMessage:
                return u"This is no MIDI message.";
            // Codes without a case above, badArgument among them, get this text.
            default:
                return u"The MIDI system reported an unknown error.";
        }
    };
    const auto found = find().substr (0, size - 1);
    std::memcpy (text, found.c_str(), (found.size() + 1) * sizeof (char16_t));
    return success;
}

// A null id is allowed and makes this a plain test of the handle.
template <typename T>
MMRESULT getId (const MidiHandles<T>& open, uintptr_t handle, uint32_t* id)
{
    const auto object = open.find (handle);
    if (object == nullptr)
        return MMSYSERR_INVALHANDLE;
    if (id != nullptr)
        *id = object->id;
    return success;
}

// Serves preparing and unpreparing alike: it tests the arguments and leaves the header unchanged.
template <typename T>
MMRESULT checkHeader (const MidiHandles<T>& open, uintptr_t handle, const MIDIHDR* header)
{
    if (open.find (handle) == nullptr)
        return MMSYSERR_INVALHANDLE;
    return header == nullptr || header->data == nullptr ? badArgument : success;
}

} // namespace

bool hasMidiServer()
{
    return JackMidi::instance().isConnected();
}

} // namespace platform

using namespace platform;

uint32_t midiInGetNumDevs()
{
    return devices().inputs.size();
}

uint32_t midiOutGetNumDevs()
{
    return devices().outputs.size();
}

MMRESULT midiInGetDevCapsW (uintptr_t id, MIDICAPS* caps, uint32_t size)
{
    return getCaps (devices().inputs, id, caps, size);
}

MMRESULT midiOutGetDevCapsW (uintptr_t id, MIDICAPS* caps, uint32_t size)
{
    return getCaps (devices().outputs, id, caps, size);
}

MMRESULT midiInMessage (uintptr_t id, uint32_t message, uintptr_t first, uintptr_t second)
{
    return queryInterface (devices().inputs, id, message, first, second);
}

MMRESULT midiOutMessage (uintptr_t id, uint32_t message, uintptr_t first, uintptr_t second)
{
    return queryInterface (devices().outputs, id, message, first, second);
}

// Opens an input and gives out its handle, which is 0 after a failed connection. What the port
// receives is dropped until midiInStart.
MMRESULT midiInOpen (HMIDIIN* handle, uint32_t id, MidiCallback callback, uintptr_t instance, uint32_t)
{
    if (handle == nullptr || callback == nullptr)
        return badArgument;
    *handle = 0;

    auto& all = devices();
    // connect returns null for a missing device and for a failed connection, so this test is what
    // tells noDevice from refused.
    if (! all.inputs.find (id))
        return noDevice;
    auto port = all.connect (all.inputs, id, JackPort::Direction::receiving);
    if (port == nullptr)
        return refused;

    const auto input = std::make_shared<WinmmInput> (id, port, callback, instance);
    *handle = all.openInputs.add (input);
    // The input gets its handle before it becomes the receiver, so that the callback for a
    // received message does not carry 0.
    input->setHandle (*handle);
    port->setReceiver (input);
    return success;
}

MMRESULT midiInGetID (HMIDIIN handle, uint32_t* id)
{
    return getId (devices().openInputs, handle, id);
}

MMRESULT midiInPrepareHeader (HMIDIIN handle, MIDIHDR* header, uint32_t)
{
    return checkHeader (devices().openInputs, handle, header);
}

MMRESULT midiInUnprepareHeader (HMIDIIN handle, MIDIHDR* header, uint32_t)
{
    return checkHeader (devices().openInputs, handle, header);
}

MMRESULT midiInAddBuffer (HMIDIIN handle, MIDIHDR* header, uint32_t)
{
    const auto input = devices().openInputs.find (handle);
    if (input == nullptr)
        return MMSYSERR_INVALHANDLE;
    // A buffer of length 0 would count as full at once and come back without data.
    if (header == nullptr || header->data == nullptr || header->length == 0)
        return badArgument;
    input->addBuffer (header);
    // A message may be waiting for a buffer, so the wake has to follow the queueing.
    JackMidi::instance().wake();
    return success;
}

MMRESULT midiInStart (HMIDIIN handle)
{
    const auto input = devices().openInputs.find (handle);
    if (input == nullptr)
        return MMSYSERR_INVALHANDLE;
    input->start();
    return success;
}

MMRESULT midiInStop (HMIDIIN handle)
{
    const auto input = devices().openInputs.find (handle);
    if (input == nullptr)
        return MMSYSERR_INVALHANDLE;
    // Queued buffers stay in the queue and can be filled after the next midiInStart.
    input->stop();
    return success;
}

MMRESULT midiInReset (HMIDIIN handle)
{
    const auto input = devices().openInputs.find (handle);
    if (input == nullptr)
        return MMSYSERR_INVALHANDLE;
    // The buffers leave the queue now, so one that is added after this call is not among them.
    // Their MIM_LONGDATA callbacks are left to runLater, as returnBuffers belongs on the thread
    // "MIDI".
    JackMidi::instance().runLater ([input, buffers = input->takeBuffers()]
                                   { input->returnBuffers (buffers); });
    return success;
}

MMRESULT midiInClose (HMIDIIN handle)
{
    // Taken out first, so that a second close gets MMSYSERR_INVALHANDLE and later port changes do
    // not find this input.
    const auto input = devices().openInputs.take (handle);
    if (input == nullptr)
        return MMSYSERR_INVALHANDLE;
    // The source of new data goes first, then the callbacks end, and the port is removed last.
    // Buffers that are still queued are forgotten without a MIM_LONGDATA.
    input->port->setReceiver (nullptr);
    input->close();
    Devices::disconnect (input->port);
    return success;
}

MMRESULT midiInGetErrorTextW (MMRESULT code, char16_t* text, uint32_t size)
{
    return getErrorText (code, text, size);
}

// Works like midiInOpen but sets no receiver: the callback of an output gets MOM_DONE and
// MOM_CLOSE only.
MMRESULT midiOutOpen (HMIDIOUT* handle, uint32_t id, MidiCallback callback, uintptr_t instance, uint32_t)
{
    if (handle == nullptr || callback == nullptr)
        return badArgument;
    *handle = 0;

    auto& all = devices();
    if (! all.outputs.find (id))
        return noDevice;
    auto port = all.connect (all.outputs, id, JackPort::Direction::sending);
    if (port == nullptr)
        return refused;

    const auto output = std::make_shared<Output> (id, port, callback, instance);
    *handle = all.openOutputs.add (output);
    output->handle.store (*handle);
    return success;
}

MMRESULT midiOutGetID (HMIDIOUT handle, uint32_t* id)
{
    return getId (devices().openOutputs, handle, id);
}

MMRESULT midiOutShortMsg (HMIDIOUT handle, uint32_t message)
{
    const auto output = devices().openOutputs.find (handle);
    if (output == nullptr)
        return MMSYSERR_INVALHANDLE;
    // Asked before sending, so that a lost device gives noDevice and not full.
    if (! output->port->isLive())
        return noDevice;

    // The lowest byte is the status: 0x7F3C90 becomes 90 3C 7F.
    const uint8_t bytes[] = { static_cast<uint8_t> (message), static_cast<uint8_t> (message >> 8),
                              static_cast<uint8_t> (message >> 16) };
    // The status byte alone decides how many of the three bytes are sent. With a length of 2 the
    // third is ignored; 0 is refused.
    const auto length = MidiCutter::messageLength (bytes[0]);
    if (length == 0)
        return badMessage;
    return output->port->send (bytes, static_cast<size_t> (length)) ? success : full;
}

MMRESULT midiOutPrepareHeader (HMIDIOUT handle, MIDIHDR* header, uint32_t)
{
    return checkHeader (devices().openOutputs, handle, header);
}

MMRESULT midiOutUnprepareHeader (HMIDIOUT handle, MIDIHDR* header, uint32_t)
{
    return checkHeader (devices().openOutputs, handle, header);
}

// Sends the bytes of the header in one piece and reports MOM_DONE before it returns, so a program
// has to expect the callback during its own call.
MMRESULT midiOutLongMsg (HMIDIOUT handle, MIDIHDR* header, uint32_t)
{
    const auto output = devices().openOutputs.find (handle);
    if (output == nullptr)
        return MMSYSERR_INVALHANDLE;
    if (header == nullptr || header->data == nullptr)
        return badArgument;

    // Remains the result if calls.run does not enter the lambda, which then looks to the program
    // like a wrong handle.
    MMRESULT result = MMSYSERR_INVALHANDLE;
    output->calls.run (
        [&]
        {
            result = ! output->port->isLive()                              ? noDevice
                     : ! output->port->send (header->data, header->length) ? full
                                                                           : success;
            // A failed send makes no callback; the program learns of it from the result.
            if (result == success)
                output->callback (handle, MOM_DONE, output->instance, reinterpret_cast<uintptr_t> (header),
                                  0);
        });
    return result;
}

MMRESULT midiOutClose (HMIDIOUT handle)
{
    const auto output = devices().openOutputs.take (handle);
    if (output == nullptr)
        return MMSYSERR_INVALHANDLE;
    // The callbacks end before the port is removed. The output has left its table by then, so this
    // removal is not reported as a loss.
    output->calls.close();
    Devices::disconnect (output->port);
    return success;
}

MMRESULT midiOutGetErrorTextW (MMRESULT code, char16_t* text, uint32_t size)
{
    return getErrorText (code, text, size);
}
