// ctest: address-only
#include "midi/ports/ManagerFixture.h"
#include "midi/system/HardwareFactory.h"
#include "midi/virtual/ZMIDIFactory.h"
#include "support/JackServer.h"

#include <chrono>
#include <memory>
#include <optional>

namespace Tr
{

using std::chrono::milliseconds;
using std::chrono::seconds;
using std::chrono::steady_clock;
using support::JackPeer;

// Keyboards and a synth that are plugged in and out while routes connect them.
class Hardware : public ManagerFixture
{
public:
    static void SetUpTestSuite() { server = std::make_unique<support::JackServer>(); }

    static void TearDownTestSuite() { server.reset(); }

protected:
    Hardware() : factory (*HardwareFactory::instance()), virtualPorts (*ZMIDIFactory::instance())
    {
        manager.addFactory (&factory);
        manager.addFactory (&virtualPorts);
        manager.setStopped (false);
    }

    ~Hardware() override
    {
        manager.setStopped (true, true);
        delete &factory;
        delete &virtualPorts;
    }

    struct Device : JackPeer
    {
        Device (const char* jackName, const char* name) : JackPeer (jackName, Kind::hardware, name) {}
    };

    bool waitUntilOpen (bool isInput, const char* name)
    {
        return waitFor (
            [&]
            {
                const auto* entry = manager.getDevice (manager.findDeviceIndex (name, isInput), isInput);
                return entry != nullptr && entry->getState()->isOpen();
            });
    }

    bool waitUntilOpen (const MIDIRoute* route)
    {
        return waitUntilOpen (true, route->getFrom()->getName().c_str())
               && waitUntilOpen (false, route->getTo()->getName().c_str());
    }

    static constexpr milliseconds aMoment{ 100 };
    const Bytes noteOn{ 0x90, 60, 64 }, noteOff{ 0x80, 60, 64 };

    inline static std::unique_ptr<support::JackServer> server;
    HardwareFactory& factory;
    ZMIDIFactory& virtualPorts;
};

TEST_F (Hardware, playsAgainSoonAfterItsReturn)
{
    connect (in ("Keys"), out ("Synth"));
    Device synth ("synth", "Synth");
    for (const int away : { 0, 300, 1000 })
    {
        SCOPED_TRACE (away);
        std::this_thread::sleep_for (milliseconds (away));
        Device keys ("keys", "Keys");
        const auto returned = steady_clock::now();
        do
            keys.send (noteOn);
        while (synth.receive (milliseconds (10)).empty());
        EXPECT_LT (steady_clock::now() - returned, seconds (2));
        while (! synth.receive (aMoment).empty())
            ;
    }
}

// A busy computer or a program that hangs may delay a JACK server for seconds.
TEST_F (Hardware, playsAsSoonAsTheServerGoesOn)
{
    Device keys ("keys", "Keys"), synth ("synth", "Synth");
    ASSERT_TRUE (waitFor (
        [&] {
            return manager.findDeviceIndex ("Keys", true) >= 0
                   && manager.findDeviceIndex ("Synth", false) >= 0;
        }));
    server->freeze();
    connect (in ("Keys"), out ("Synth"));
    server->goOn();
    const auto start = steady_clock::now();
    do
        keys.send (noteOn);
    while (synth.receive (milliseconds (10)).empty());
    EXPECT_LT (steady_clock::now() - start, seconds (5));
}

TEST_F (Hardware, keepsItsPartWhenAnotherOfItsNameGoes)
{
    std::optional<Device> first (std::in_place, "first", "Keys");
    Device second ("second", "Keys"), left ("left", "Left"), right ("right", "Right");
    ASSERT_TRUE (waitFor ([&] { return manager.findDeviceIndex ("Keys (2)", true) >= 0; }));
    ASSERT_TRUE (waitUntilOpen (connect (in ("Keys"), out ("Left"))));
    ASSERT_TRUE (waitUntilOpen (connect (in ("Keys (2)"), out ("Right"))));

    first->send (noteOn);
    auto *ofFirst = &left, *ofSecond = &right;
    if (left.receive (milliseconds (1000)).empty())
        std::swap (ofFirst, ofSecond);
    EXPECT_EQ (ofSecond->receive (aMoment), Bytes());

    for (int i = 0; i < 3; ++i)
    {
        first.reset();
        ASSERT_TRUE (waitFor ([&] { return platform::listMidiDevices (true).size() == 3; }));
        second.send ({ 0x90, 61, 64 });
        EXPECT_EQ (ofSecond->receive(), (Bytes{ 0x90, 61, 64 }));
        first.emplace ("first", "Keys");
        ASSERT_TRUE (waitFor ([&] { return platform::listMidiDevices (true).size() == 4; }));
        second.send ({ 0x90, 62, 64 });
        EXPECT_EQ (ofSecond->receive(), (Bytes{ 0x90, 62, 64 }));
    }
}

// Other programs may know a virtual port by the name of a keyboard.
TEST_F (Hardware, playsOnBesideAVirtualPortOfItsName)
{
    Device keys ("keys", "Keys"), synth ("synth", "Synth");
    ASSERT_TRUE (waitUntilOpen (connect (in ("Keys"), out ("Synth"))));
    ASSERT_TRUE (virtualPorts.addPortPair ("Keys", true));
    ASSERT_TRUE (waitFor ([&] { return manager.findDeviceIndex ("Keys Virtual In", true) >= 0; }));
    keys.send (noteOn);
    EXPECT_EQ (synth.receive(), noteOn);
}

// The port leaves JACK and comes back on the thread that carries its message.
TEST_F (Hardware, mayBeClosedAndOpenedByItsOwnMessages)
{
    struct Listener : MIDIMessageListener
    {
        void receive (MIDIAlias*, MIDIMessage& message, bool&) override
        {
            if (message.data[0] != 0x90)
                return;
            manager->closeInput (input);
            manager->openInput (input);
        }

        MidiManager* manager = nullptr;
        int input = -1;
    } listener;

    Device keys ("keys", "Keys"), synth ("synth", "Synth");
    ASSERT_TRUE (waitUntilOpen (connect (in ("Keys"), out ("Synth"))));
    listener.manager = &manager;
    listener.input = manager.findDeviceIndex ("Keys", true);
    manager.addMessageListener (&listener);
    for (int i = 0; i < 5; ++i)
    {
        keys.send (noteOn);
        EXPECT_EQ (synth.receive(), noteOn);
        ASSERT_TRUE (waitUntilOpen (true, "Keys"));
        EXPECT_EQ (synth.receive(), noteOff); // closing a port ends its notes
    }
    manager.messageListeners.remove (&listener);
}

TEST_F (Hardware, endsTheNotesOfASenderThatLeaves)
{
    std::optional<Device> keys (std::in_place, "keys", "Keys");
    Device synth ("synth", "Synth");
    ASSERT_TRUE (virtualPorts.addPortPair ("Program", true));
    ASSERT_TRUE (waitUntilOpen (connect (in ("Keys"), out ("Synth"))));
    ASSERT_TRUE (waitUntilOpen (connect (in ("Program Virtual In"), out ("Synth"))));
    std::optional<JackPeer> program (std::in_place, "program");
    ASSERT_TRUE (program->connect ("program:out", "TarvNet:Program (play)"));

    // Both hold the same note, and each holds something else too. The keyboard leaves first.
    keys->send (noteOn);
    EXPECT_EQ (synth.receive(), noteOn);
    program->send (noteOn);
    EXPECT_EQ (synth.receive(), noteOn);
    keys->send ({ 0xE0, 0, 0x50 });
    EXPECT_EQ (synth.receive(), (Bytes{ 0xE0, 0, 0x50 }));
    program->send ({ 0x91, 50, 64 });
    EXPECT_EQ (synth.receive(), (Bytes{ 0x91, 50, 64 }));

    auto left = steady_clock::now();
    keys.reset();
    EXPECT_EQ (synth.receive(), (Bytes{ 0xE0, 0, 0x40 }));
    EXPECT_LT (steady_clock::now() - left, seconds (2));
    EXPECT_EQ (synth.receive (aMoment), Bytes());

    left = steady_clock::now();
    program.reset();
    std::vector<Bytes> ends{ synth.receive(), synth.receive() };
    EXPECT_LT (steady_clock::now() - left, seconds (2));
    EXPECT_THAT (ends, testing::UnorderedElementsAre (Bytes{ 0x80, 60, 64 }, Bytes{ 0x81, 50, 64 }));
}

// The synth's cable is unplugged while the key is released.
TEST_F (Hardware, hearsWhatEndedWhileItWasAway)
{
    Device keys ("keys", "Keys");
    std::optional<Device> synth (std::in_place, "synth", "Synth");
    const auto* route = connect (in ("Keys"), out ("Synth"));
    ASSERT_TRUE (waitUntilOpen (route));
    for (const auto& bytes : { noteOn, Bytes{ 0x90, 62, 64 } })
    {
        keys.send (bytes);
        EXPECT_EQ (synth->receive(), bytes);
    }

    synth.reset();
    const auto* entry = manager.getDevice (manager.findDeviceIndex ("Synth", false), false);
    EXPECT_TRUE (waitFor ([&] { return ! entry->getState()->isOpen(); }));
    keys.send (noteOff);
    std::this_thread::sleep_for (aMoment);
    synth.emplace ("synth", "Synth");
    const auto returned = steady_clock::now();
    EXPECT_EQ (synth->receive(), noteOff);
    EXPECT_LT (steady_clock::now() - returned, milliseconds (1000));
    keys.send ({ 0x80, 62, 64 }); // still held until now
    EXPECT_EQ (synth->receive(), (Bytes{ 0x80, 62, 64 }));
}

} // namespace Tr
