#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

// The computer's MIDI ports: its devices, and virtual ports that every other program can play to and listen
// to. Texts are UTF-8, times microseconds of the steady clock. Any thread may call.
namespace platform
{

class JackPort;

struct MidiDevice
{
    std::string id;   // no two devices have the same; it stays when a device was away
    std::string name; // as users know it; input and output of one device have the same
};

// Those that are there now.
std::vector<MidiDevice> listMidiDevices (bool inputs);

// The function runs on a thread of the layer after devices came or went. Null: nobody is told any more, and a
// running call has ended.
void setMidiDevicesChanged (std::function<void()>);

// Whether a JACK server is there. Without one there are no devices, and nobody sees the virtual ports.
bool hasMidiServer();

// What other programs see in front of the names of our ports: "TarvNet", or "TarvNet-01" beside another one.
std::string midiClientName();

// One port of ours. Other programs see it as long as it lives.
class MidiPort
{
public:
    enum class Direction
    {
        sending,  // to other programs, or to a device
        receiving // from them
    };

    // Called on the thread "MIDI", one call at a time for all ports. It must not wait.
    class Receiver
    {
    public:
        virtual void received (const uint8_t* data, size_t length,
                               int64_t time) = 0; // SysEx may be in pieces
        virtual void dataLost() = 0;              // Something is missing before what comes next.
        virtual void lost() = 0;      // The device went away. This port stays dead; outputs hear it too.
        virtual void abandoned() = 0; // The last program at this virtual port has left.

    protected:
        ~Receiver() = default;
    };

    static std::unique_ptr<MidiPort> makeVirtual (Direction, const std::string& name);

    // Takes some of JACK's periods: on the thread "MIDI" it would hold everybody up. Null when it fails; then
    // `error` says why.
    static std::unique_ptr<MidiPort> connect (Direction, const std::string& deviceId, std::string& error);

    // What was sent goes out first.
    ~MidiPort();

    MidiPort (const MidiPort&) = delete;
    MidiPort& operator= (const MidiPort&) = delete;

    // Returns when nobody is inside the old receiver any more, unless it comes from there itself.
    void setReceiver (Receiver*) const;

    // One whole message, which is copied. It leaves one period of JACK after its time, so that the distances
    // between notes stay; 0 means now. False: there is no room for it, or the device is gone.
    bool send (const uint8_t* data, size_t length, int64_t time = 0) const;

private:
    explicit MidiPort (std::shared_ptr<JackPort>);

    const std::shared_ptr<JackPort> port;
};

} // namespace platform
