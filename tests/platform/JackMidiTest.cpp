// ctest: lock=jack
#include "platform/messages.h"
#include "platform/winmm.h"
#include "platform/zmidilib2.h"
#include "support/JackServer.h"

#include <condition_variable>
#include <gtest/gtest.h>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

using support::Bytes;
using support::JackPeer;
using support::JackServer;
using support::JackTool;

// Note On of the note 60 + `low`, or a SysEx of the given length whose bytes all differ from their
// neighbours.
static Bytes makeMessage (size_t length, uint8_t low = 0)
{
    if (length == 3)
        return { 0x90, static_cast<uint8_t> (60 + low), 64 };
    Bytes message (length);
    for (size_t i = 0; i < length; ++i)
        message[i] = static_cast<uint8_t> ((i * 7 + i / 128 + low) & 0x7F);
    message.front() = 0xF0;
    message.back() = 0xF7;
    return message;
}

// A virtual port whose two sides are open, and which sends back what it receives.
class EchoPort
{
public:
    explicit EchoPort (const char* name)
    {
        EXPECT_EQ (ZMIDI_AddPort ("Bus", name, name, 0), 0);
        const auto index = ZMIDI_GetPortIndexByName ("Bus", name);
        const auto sendBack = [] (uintptr_t, const uint8_t* data, uint32_t length, void* self)
        { EXPECT_EQ (ZMIDI_Send (static_cast<EchoPort*> (self)->toOthers, data, length), 0); };
        EXPECT_EQ (ZMIDI_Connect ("Bus", index, ZMIDI_SEND, nullptr, nullptr, &toOthers), 0);
        EXPECT_EQ (ZMIDI_Connect ("Bus", index, ZMIDI_RECEIVE, sendBack, this, &fromOthers), 0);
    }

    ~EchoPort()
    {
        ZMIDI_Disconnect (fromOthers, ZMIDI_RECEIVE);
        while (ZMIDI_GetPortCount ("Bus") > 0)
            ZMIDI_RemovePort ("Bus", 0);
    }

private:
    ZMIDI_HANDLE toOthers = 0, fromOthers = 0;
};

class JackMidi : public testing::Test
{
public:
    static void SetUpTestSuite() { server = std::make_unique<JackServer> (JackServer::Start::later); }

    static void TearDownTestSuite() { server.reset(); }

protected:
    inline static std::unique_ptr<JackServer> server;
};

TEST_F (JackMidi, otherProgramsPlayThroughAVirtualPort)
{
    const EchoPort port ("Synth 1");
    EXPECT_FALSE (platform::hasMidiServer());

    // The port is there as soon as a server is, and again after that one has ended.
    for (int run = 0; run < 2; ++run)
    {
        SCOPED_TRACE (run);
        server->start();
        ASSERT_TRUE (JackServer::waitForPort ("TarvNet:Synth 1"));
        EXPECT_TRUE (platform::hasMidiServer());
        {
            JackPeer peer ("peer");
            if (run == 0)
            {
                JackTool monitor ({ "stdbuf", "-oL", "jack_midi_dump" });
                JackTool sequencer ({ "jack_midiseq", "seq", "4800", "0", "60", "2400" });
                EXPECT_TRUE (peer.connect ("TarvNet:Synth 1", "midi-monitor:input"));
                EXPECT_TRUE (peer.connect ("seq:out", "TarvNet:Synth 1 (play)"));
                EXPECT_TRUE (monitor.waitFor ("90 3c 40 note on"));
                EXPECT_TRUE (monitor.waitFor ("80 3c 40 note off"));
            }

            ASSERT_TRUE (peer.connect ("TarvNet:Synth 1", "peer:in"));
            ASSERT_TRUE (peer.connect ("peer:out", "TarvNet:Synth 1 (play)"));
            for (const size_t length : { 3, 4, 1000, 31999, 32000 })
            {
                peer.send (makeMessage (length));
                EXPECT_EQ (peer.receive(), makeMessage (length));
            }
            // Much at once: what does not fit into one period waits for the next.
            for (uint8_t i = 0; i < 60; ++i)
                peer.send (makeMessage (i % 3 == 0 ? 20000 : 3, i));
            for (uint8_t i = 0; i < 60; ++i)
                ASSERT_EQ (peer.receive(), makeMessage (i % 3 == 0 ? 20000 : 3, i)) << int (i);
        }
        if (run == 0)
            server->stop();
    }
}

// Collects what the callback of a MIDI device says, as texts.
class Events
{
public:
    void add (const std::string& text)
    {
        {
            const std::lock_guard hold (lock);
            events.push_back (text);
        }
        changed.notify_all();
    }

    std::string next()
    {
        std::unique_lock hold (lock);
        if (! changed.wait_for (hold, std::chrono::seconds (20), [this] { return ! events.empty(); }))
            return "nothing";
        auto text = events.front();
        events.erase (events.begin());
        return text;
    }

private:
    std::mutex lock;
    std::condition_variable changed;
    std::vector<std::string> events;
};

static void addInputEvent (uintptr_t handle, uint32_t message, uintptr_t events, uintptr_t first, uintptr_t)
{
    auto& collected = *reinterpret_cast<Events*> (events);
    if (message == MIM_DATA)
        collected.add ("data " + std::to_string (first));
    else if (message == MIM_CLOSE)
        collected.add ("closed");
    else if (message == MIM_LONGDATA)
    {
        auto* header = reinterpret_cast<MIDIHDR*> (first);
        collected.add ("long " + std::to_string (header->recorded) + " " + std::to_string (header->data[0]));
        if (header->recorded > 0)
        {
            EXPECT_EQ (midiInAddBuffer (handle, header, sizeof (*header)), 0u);
        }
    }
}

static void addOutputEvent (uintptr_t, uint32_t message, uintptr_t events, uintptr_t, uintptr_t)
{
    reinterpret_cast<Events*> (events)->add (message == MOM_DONE ? "done" : "closed");
}

// Each change of the devices is announced; the two ports of one come and go one after the other.
static bool waitForDevice (bool shallBeThere)
{
    MIDICAPS caps{};
    platform::WindowMessage message{};
    const auto isRight = [&] (auto getCaps)
    { return (getCaps (0, &caps, sizeof (caps)) == 0) == shallBeThere; };
    while (! isRight (midiInGetDevCapsW) || ! isRight (midiOutGetDevCapsW))
        if (! platform::nextWindowMessage (message, 20000) || message.message != WM_DEVICECHANGE)
            return false;
    return true;
}

TEST_F (JackMidi, hardwareCanBePlayedAndUnplugged)
{
    const auto window = platform::openMessageWindow();
    EXPECT_EQ (midiInGetNumDevs(), 0u);
    server->start();

    for (int run = 0; run < 2; ++run)
    {
        SCOPED_TRACE (run);
        Events input, output;
        HMIDIIN in = 0;
        HMIDIOUT out = 0;
        uint8_t data[2][1000] = {};
        MIDIHDR buffers[2] = { { data[0], 1000, 0, 0, 0 }, { data[1], 1000, 0, 0, 0 } };
        {
            JackPeer device ("device", JackPeer::Kind::hardware);
            ASSERT_TRUE (waitForDevice (true));

            // It comes back under its old number.
            ASSERT_EQ (midiInGetNumDevs(), 1u);
            ASSERT_EQ (midiOutGetNumDevs(), 1u);
            MIDICAPS caps{};
            EXPECT_EQ (midiInGetDevCapsW (0, &caps, sizeof (caps)), 0u);
            EXPECT_EQ (caps.name, std::u16string (u"device:out"));
            EXPECT_NE (midiInGetDevCapsW (MIDI_MAPPER, &caps, sizeof (caps)), 0u);

            ASSERT_EQ (midiInOpen (&in, 0, addInputEvent, reinterpret_cast<uintptr_t> (&input), 0), 0u);
            ASSERT_EQ (midiOutOpen (&out, 0, addOutputEvent, reinterpret_cast<uintptr_t> (&output), 0), 0u);
            EXPECT_EQ (midiInAddBuffer (in, &buffers[0], sizeof (MIDIHDR)), 0u);
            EXPECT_EQ (midiInAddBuffer (in, &buffers[1], sizeof (MIDIHDR)), 0u);
            EXPECT_EQ (midiInStart (in), 0u);

            device.send ({ 0x90, 60, 64 });
            device.send (makeMessage (2500));
            device.send ({ 0xC0, 5 });
            EXPECT_EQ (input.next(), "data " + std::to_string (0x90 + 60 * 256 + 64 * 65536));
            EXPECT_EQ (input.next(), "long 1000 240");
            EXPECT_EQ (input.next().substr (0, 9), "long 1000");
            EXPECT_EQ (input.next().substr (0, 8), "long 500");
            EXPECT_EQ (input.next(), "data " + std::to_string (0xC0 + 5 * 256));

            auto sysEx = makeMessage (5000);
            MIDIHDR header{ sysEx.data(), 5000, 0, 0, 0 };
            EXPECT_EQ (midiOutShortMsg (out, 0x80 + 60 * 256), 0u);
            EXPECT_EQ (midiOutLongMsg (out, &header, sizeof (header)), 0u);
            EXPECT_EQ (output.next(), "done");
            EXPECT_EQ (device.receive(), (Bytes{ 0x80, 60, 0 }));
            EXPECT_EQ (device.receive(), sysEx);
        }
        EXPECT_EQ (input.next(), "closed");
        EXPECT_EQ (output.next(), "closed");
        EXPECT_TRUE (waitForDevice (false));
        EXPECT_NE (midiOutShortMsg (out, 0x80 + 60 * 256), 0u);
        EXPECT_EQ (midiInReset (in), 0u);
        EXPECT_EQ (input.next().substr (0, 6), "long 0");
        EXPECT_EQ (midiInClose (in), 0u);
        EXPECT_EQ (midiOutClose (out), 0u);
        EXPECT_EQ (midiOutClose (out), MMSYSERR_INVALHANDLE);
    }
    platform::closeMessageWindow (window);
}
