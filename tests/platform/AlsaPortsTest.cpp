// ctest: computer timeout=300
#include "platform/midi_ports.h"
#include "support/AlsaProgram.h"
#include "support/EventQueue.h"
#include "support/UsbDevices.h"
#include "support/WaitFor.h"

#include <algorithm>
#include <cstdio>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <map>
#include <memory>
#include <string>
#include <thread>
#include <unistd.h>
#include <vector>

using platform::MidiPort;
using support::makeSysEx;
using support::UsbKeyboard;
using support::waitFor;
using Program = support::AlsaProgram;
using Bytes = std::vector<uint8_t>;
using Direction = MidiPort::Direction;

namespace
{

std::string toText (const uint8_t* data, size_t length)
{
    std::string text;
    for (size_t i = 0; i < std::min<size_t> (length, 3); ++i)
    {
        char byte[4];
        std::snprintf (byte, sizeof (byte), i == 0 ? "%02X" : " %02X", data[i]);
        text += byte;
    }
    return length > 3 ? text + " " + std::to_string (length) : text;
}

// Records the calls of a receiver as texts, such as "90 3C 40" and "lost".
class Recorder final : public MidiPort::Receiver, public support::EventQueue
{
public:
    void received (const uint8_t* data, size_t length, int64_t) override
    {
        if (length > 3)
            lastLong.assign (data, data + length);
        add (toText (data, length));
    }

    void dataLost() override { add ("data lost"); }

    void lost() override { add ("lost"); }

    void abandoned() override { add ("abandoned"); }

    Bytes lastLong; // read this only after its event
};

std::string findDevice (bool isInput, const std::string& name)
{
    for (const auto& device : platform::listMidiDevices (isInput))
        if (device.name == name)
            return device.id;
    return {};
}

} // namespace

TEST (AlsaPorts, areOnePortForEveryProgram)
{
    Recorder recorder;
    const auto out = MidiPort::makeVirtual (Direction::sending, "Stage");
    const auto in = MidiPort::makeVirtual (Direction::receiving, "Stage");
    const auto instrument = MidiPort::makeVirtual (Direction::receiving, "Piano of a friend", true);
    const std::string longest (62, 'x');
    const auto longName = MidiPort::makeVirtual (Direction::sending, longest + "\xC3\xA4\xC3\xA4");
    in->setReceiver (&recorder);
    EXPECT_EQ (platform::midiState(), platform::MidiState::there);

    auto first = std::make_unique<Program> ("Stage");
    const Program second ("Stage");
    ASSERT_TRUE (first->found);
    EXPECT_EQ (first->found->type & SND_SEQ_PORT_TYPE_HARDWARE, 0u);
    EXPECT_NE (Program ("Piano of a friend").found.value().type & SND_SEQ_PORT_TYPE_HARDWARE, 0u);

    EXPECT_TRUE (Program (longest).found);

    const Bytes shortOnes[] = { { 0x90, 60, 64 }, { 0xC3, 5 },     { 0xE0, 1, 2 },       { 0xF8 },
                                { 0xF2, 3, 4 },   { 0x80, 60, 0 }, { 0xF0, 0x7E, 0xF7 }, { 0x90, 60, 0 } };
    for (const auto& message : shortOnes)
    {
        first->send (message);
        EXPECT_EQ (recorder.next(), toText (message.data(), message.size()));
        EXPECT_TRUE (out->send (message.data(), message.size()));
        EXPECT_EQ (second.receive (message.size()), message);
    }

    // Two long messages at once, and a note that has to wait until they are sent.
    const auto one = makeSysEx (100000), other = makeSysEx (30000, 3);
    std::thread sender ([&] { second.send (other); });
    first->send (one);
    sender.join();
    EXPECT_EQ (recorder.next(), toText (other.data(), other.size()));
    EXPECT_EQ (recorder.next(), toText (one.data(), one.size()));
    EXPECT_EQ (recorder.lastLong, one);
    EXPECT_TRUE (out->send (one.data(), one.size()));
    EXPECT_TRUE (out->send (shortOnes[0].data(), 3));
    auto expected = one;
    expected.insert (expected.end(), shortOnes[0].begin(), shortOnes[0].end());
    EXPECT_EQ (second.receive (expected.size()), expected);

    // One program leaves in the middle of a message. The port isn't abandoned yet.
    first->send ({ 0xF0, 1, 2 });
    first.reset();
    second.send (shortOnes[0]);
    EXPECT_EQ (recorder.next(), "90 3C 40");
    in->setReceiver (nullptr);
}

// PipeWire and patch bays read a port's properties when it appears, and not again.
TEST (AlsaPorts, areKnownToPatchBaysInBothDirections)
{
    int error = 0;
    const auto patchBay = platform::AlsaClient::open (error);
    const auto news = patchBay->makePort ("News", { SND_SEQ_PORT_CAP_WRITE, 0 });
    patchBay->connect ({ SND_SEQ_CLIENT_SYSTEM, SND_SEQ_PORT_SYSTEM_ANNOUNCE },
                       { static_cast<uint8_t> (patchBay->number()), static_cast<uint8_t> (news) });
    std::map<int, unsigned> known; // ports with their rights
    const auto shows = [&] (unsigned rights)
    {
        return waitFor (
            [&]
            {
                bool isOverrun = false;
                while (const auto* event = patchBay->receive (isOverrun))
                {
                    const int port = event->data.addr.port;
                    if (event->type == SND_SEQ_EVENT_PORT_EXIT)
                        known.erase (port);
                    else if (event->type == SND_SEQ_EVENT_PORT_START)
                        for (const auto& record : patchBay->listPorts())
                            if (record.name == "Grand" && record.port == port)
                                known[port] = record.capabilities;
                }
                return known.size() == 1 && known.begin()->second == rights;
            });
    };

    constexpr unsigned canBeHeard = SND_SEQ_PORT_CAP_READ | SND_SEQ_PORT_CAP_SUBS_READ;
    constexpr unsigned canBePlayed = SND_SEQ_PORT_CAP_WRITE | SND_SEQ_PORT_CAP_SUBS_WRITE;
    const auto out = MidiPort::makeVirtual (Direction::sending, "Grand");
    EXPECT_TRUE (shows (canBeHeard));
    auto in = MidiPort::makeVirtual (Direction::receiving, "Grand");
    EXPECT_TRUE (shows (canBeHeard | canBePlayed));
    in.reset();
    EXPECT_TRUE (shows (canBeHeard));
}

// Scripts refer to ports by their numbers. A port that wants no number doesn't take one that another port may
// want.
TEST (AlsaPorts, haveTheNumbersThatTheyWant)
{
    const auto numberOf = [] (const std::string& name) { return Program (name).found.value().port; };
    const auto any = MidiPort::makeVirtual (Direction::sending, "Any");
    const auto second = MidiPort::makeVirtual (Direction::sending, "pc2", true, 2);
    auto first = MidiPort::makeVirtual (Direction::receiving, "stage", true, 1);
    const auto late = MidiPort::makeVirtual (Direction::sending, "late", false, 2);
    const auto twin = MidiPort::makeVirtual (Direction::receiving, "pc2", true, 2);
    EXPECT_EQ (numberOf ("News"), 0);
    EXPECT_EQ (numberOf ("stage"), 1);
    EXPECT_EQ (numberOf ("pc2"), 2);
    EXPECT_GT (numberOf ("Any"), MidiPort::lastNumber);
    EXPECT_GT (numberOf ("late"), MidiPort::lastNumber);

    first.reset();
    first = MidiPort::makeVirtual (Direction::receiving, "stage", true, 1);
    EXPECT_EQ (numberOf ("stage"), 1);

    // More ports are possible than one client can have.
    std::vector<std::unique_ptr<MidiPort>> many;
    for (int i = 0; i < 300; ++i)
        many.push_back (MidiPort::makeVirtual (Direction::sending, "Many " + std::to_string (i)));
    EXPECT_TRUE (Program ("Many 299").found);
    const auto next = MidiPort::makeVirtual (Direction::sending, "pc3", true, 3);
    EXPECT_EQ (numberOf ("pc3"), 3);
}

TEST (AlsaPorts, tellWhenTheLastProgramHasLeft)
{
    Recorder recorder;
    const auto in = MidiPort::makeVirtual (Direction::receiving, "Synth");
    in->setReceiver (&recorder);
    for (int run = 0; run < 3; ++run)
    {
        auto first = std::make_unique<Program> ("Synth"), second = std::make_unique<Program> ("Synth");
        for (const auto* program : { &first, &second })
        {
            (*program)->send ({ 0x90, 60, 64 });
            EXPECT_EQ (recorder.next(), "90 3C 40");
        }
        first->send ({ 0x91, 50, 64 });
        EXPECT_EQ (recorder.next(), "91 32 40");
        first.reset();
        EXPECT_EQ (recorder.next(), "81 32 00") << "what only the first one held";
        second->send ({ 0x90, 61, 64 });
        EXPECT_EQ (recorder.next(), "90 3D 40");
        second.reset(); // without ending its notes, as if it had been killed
        EXPECT_EQ (recorder.next(), "abandoned");
    }
    in->setReceiver (nullptr);
}

TEST (AlsaPorts, devicesHaveTheirNameAndPlace)
{
    support::EventQueue changes;
    platform::setMidiDevicesChanged ([&] { changes.add ("changed"); });
    const auto waitForDevice = [&] (const std::string& name, bool isThere)
    {
        while (findDevice (true, name).empty() == isThere || findDevice (false, name).empty() == isThere)
            if (changes.next() != "changed")
                return false;
        return true;
    };

    std::string id, error;
    for (int run = 0; run < 2; ++run)
    {
        SCOPED_TRACE (run);
        // The device that is plugged in first gets the lower numbers.
        auto piano = std::make_unique<UsbKeyboard> ("Digital Piano", run == 0 ? 3 : 4);
        auto keys = std::make_unique<UsbKeyboard> ("Keystation 49", 1);
        ASSERT_TRUE (waitForDevice ("Keystation 49", true));
        ASSERT_TRUE (waitForDevice ("Digital Piano", true));
        EXPECT_EQ (findDevice (true, "Keystation 49"), findDevice (false, "Keystation 49"));
        if (run == 0)
            id = findDevice (true, "Keystation 49");
        EXPECT_EQ (findDevice (true, "Keystation 49"), id);
        EXPECT_TRUE (platform::isFormerDeviceName (id, "alsa_pcm:Keystation-49/midi_playback_1"));

        Recorder input, output;
        const auto in = MidiPort::connect (Direction::receiving, id, error);
        const auto out = MidiPort::connect (Direction::sending, id, error);
        ASSERT_TRUE (in != nullptr && out != nullptr) << error;
        in->setReceiver (&input);
        out->setReceiver (&output);
        keys->play ({ 0x90, 60, 64 });
        EXPECT_EQ (input.next(), "90 3C 40");
        const auto sysEx = makeSysEx (3000);
        keys->play (sysEx);
        EXPECT_EQ (input.next(), toText (sysEx.data(), sysEx.size()));
        EXPECT_EQ (input.lastLong, sysEx);
        EXPECT_TRUE (out->send (sysEx.data(), sysEx.size()));
        EXPECT_EQ (keys->receive (sysEx.size()), sysEx);

        keys.reset();
        EXPECT_EQ (input.next(), "lost");
        EXPECT_EQ (output.next(), "lost");
        EXPECT_FALSE (out->send (sysEx.data(), 3));
        ASSERT_TRUE (waitForDevice ("Keystation 49", false));
        EXPECT_EQ (MidiPort::connect (Direction::receiving, id, error), nullptr);
        EXPECT_EQ (error, "The device is not there.");
        in->setReceiver (nullptr);
        out->setReceiver (nullptr);
    }
    platform::setMidiDevicesChanged (nullptr);
}

// Some music programs use devices without the sequencer, and then no other program can open them.
TEST (AlsaPorts, sayThatAnotherProgramUsesTheDevice)
{
    const UsbKeyboard keys ("Keystation 49", 2);
    ASSERT_TRUE (waitFor ([] { return ! findDevice (true, "Keystation 49").empty(); }));
    int failure = 0;
    std::string file, error;
    for (const auto& port : platform::AlsaClient::open (failure)->listPorts())
        if (port.name.starts_with ("Keystation 49"))
            file = "/dev/snd/midiC" + std::to_string (port.card) + "D0";
    const int other = ::open (file.c_str(), O_RDWR | O_CLOEXEC);
    ASSERT_GE (other, 0) << file;
    for (const auto direction : { Direction::receiving, Direction::sending })
    {
        EXPECT_EQ (MidiPort::connect (direction, findDevice (true, "Keystation 49"), error), nullptr);
        EXPECT_EQ (error, "Another program uses the device.");
    }
    ::close (other);
    EXPECT_NE (MidiPort::connect (Direction::receiving, findDevice (true, "Keystation 49"), error), nullptr);
}

// The device takes 3,125 bytes a second. No message is dropped, and a message that has no room is refused.
TEST (AlsaPorts, sendToASlowDeviceNoMoreThanItTakes)
{
    support::SlowCable cable (5);
    ASSERT_TRUE (waitFor ([] { return ! findDevice (false, "UM-1").empty(); }));
    std::string error;
    const auto out = MidiPort::connect (Direction::sending, findDevice (false, "UM-1"), error);
    ASSERT_NE (out, nullptr) << error;

    const auto sysEx = makeSysEx (5000);
    const uint8_t note[] = { 0x90, 60, 64 };
    EXPECT_TRUE (out->send (sysEx.data(), sysEx.size()));
    EXPECT_FALSE (out->send (note, 3));
    EXPECT_EQ (cable.receive (sysEx.size()), sysEx);
    ASSERT_TRUE (waitFor ([&] { return out->send (note, 3); }));
    EXPECT_EQ (cable.receive (3), Bytes (note, note + 3));

    Bytes sent;
    for (int i = 0; i < 1000; ++i)
    {
        const uint8_t fader[] = { 0xB0, 7, static_cast<uint8_t> (i % 128) };
        if (out->send (fader, 3))
            sent.insert (sent.end(), fader, fader + 3);
    }
    EXPECT_LT (sent.size(), 3000u);
    EXPECT_EQ (cable.receive (sent.size()), sent);
}
