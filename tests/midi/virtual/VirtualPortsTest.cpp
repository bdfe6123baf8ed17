#include "midi/ports/ManagerFixture.h"
#include "midi/virtual/ZMIDIFactory.h"
#include "support/JackServer.h"
#include "support/SysEx.h"

#include <atomic>
#include <memory>

// A message passes through the program: from another program to a virtual port, along a route to a second
// virtual port, and from there to another program.
namespace Tr
{

class PlayedVirtualPorts : public ManagerFixture
{
public:
    static void SetUpTestSuite() { server = std::make_unique<support::JackServer>(); }

    static void TearDownTestSuite() { server.reset(); }

protected:
    PlayedVirtualPorts() : factory (*ZMIDIFactory::instance())
    {
        manager.addFactory (&factory);
        manager.setStopped (false);
    }

    ~PlayedVirtualPorts() override
    {
        manager.setStopped (true, true);
        delete &factory;
    }

    static Bytes makeMessage (size_t length)
    {
        return length == 3 ? Bytes{ 0x90, 60, 64 } : support::makeSysEx (length);
    }

    inline static std::unique_ptr<support::JackServer> server;
    ZMIDIFactory& factory;
};

TEST_F (PlayedVirtualPorts, areJoinedByRoutes)
{
    ASSERT_TRUE (factory.addPortPair ("Synth 1", true));
    ASSERT_TRUE (factory.addPortPair ("Synth 2", true));
    connect (in ("Synth 1 Virtual In"), out ("Synth 2 Virtual Out"));

    support::JackPeer peer ("peer");
    ASSERT_TRUE (peer.connect ("peer:out", "TarvNet:Synth 1 (play)"));
    ASSERT_TRUE (peer.connect ("TarvNet:Synth 2", "peer:in"));
    ASSERT_TRUE (waitFor (
        [&] { return manager.getAliasPortState (in ("Synth 1 Virtual In")) == MidiManager::openRequested; }));
    ASSERT_TRUE (waitFor (
        [&]
        { return manager.getAliasPortState (out ("Synth 2 Virtual Out")) == MidiManager::openRequested; }));
    for (const size_t length : { 3, 4, 2048, 2049, 32000 })
    {
        peer.send (makeMessage (length));
        EXPECT_EQ (peer.receive(), makeMessage (length)) << length;
    }

    // Meanwhile, other ports are created and removed. They leave nothing behind.
    for (int i = 0; i < 100; ++i)
    {
        ASSERT_TRUE (factory.addPortPair ("Passing", true)) << i;
        ASSERT_TRUE (factory.removePortByName ("Passing")) << i;
        if (i % 10 == 0)
        {
            peer.send (makeMessage (3));
            ASSERT_EQ (peer.receive(), makeMessage (3)) << i;
        }
    }
    EXPECT_TRUE (peer.waitUntilGone ("TarvNet:Passing"));
    EXPECT_EQ (factory.listPorts().size(), 2u);
}

// While there is no server, the ports and their route stay in the program.
TEST_F (PlayedVirtualPorts, comeBackWithTheServer)
{
    server->stop();
    ASSERT_TRUE (waitFor ([] { return platform::midiState() != platform::MidiState::there; }));
    ASSERT_TRUE (factory.addPortPair ("Synth 1", true));
    ASSERT_TRUE (factory.addPortPair ("Synth 2", true));
    connect (in ("Synth 1 Virtual In"), out ("Synth 2 Virtual Out"));

    server->start();
    support::JackPeer source ("source"), sink ("sink");
    ASSERT_TRUE (source.connect ("source:out", "TarvNet:Synth 1 (play)"));
    ASSERT_TRUE (source.connect ("TarvNet:Synth 2", "sink:in"));
    ASSERT_TRUE (waitFor (
        [&] { return manager.getAliasPortState (in ("Synth 1 Virtual In")) == MidiManager::openRequested; }));
    ASSERT_TRUE (waitFor (
        [&]
        { return manager.getAliasPortState (out ("Synth 2 Virtual Out")) == MidiManager::openRequested; }));
    source.send (makeMessage (3));
    EXPECT_EQ (sink.receive(), makeMessage (3));
}

// A message closes and opens its own port, while another thread does the same.
TEST_F (PlayedVirtualPorts, canBeClosedByTheirOwnMessages)
{
    ASSERT_TRUE (factory.addPortPair ("Synth", true));
    manager.refreshDeviceList();
    const auto index = manager.findDeviceIndex ("Synth Virtual In", true);
    MIDIDeviceRequester requester;
    in ("Synth Virtual In")->addRequester (&requester);
    ASSERT_TRUE (waitFor ([&] { return manager.getDevice (index, true)->getState()->isOpen(); }));

    struct Listener : MIDIMessageListener
    {
        void receive (MIDIAlias*, MIDIMessage&, bool&) override
        {
            isInside = true;
            manager->closeInput (input);
            manager->openInput (input);
            isInside = false;
            ++count;
        }

        MidiManager* manager = nullptr;
        int input = -1;
        std::atomic<int> count{ 0 };
        std::atomic<bool> isInside{ false };
    } listener;

    listener.manager = &manager;
    listener.input = index;
    manager.addMessageListener (&listener);
    support::JackPeer peer ("peer");
    ASSERT_TRUE (peer.connect ("peer:out", "TarvNet:Synth (play)"));

    std::atomic<bool> isDone{ false };
    std::thread other (
        [&]
        {
            for (int last = -1; ! isDone; std::this_thread::yield())
                if (const int round = listener.count; listener.isInside && round != last)
                {
                    last = round; // only once for each message, otherwise the port would never get its turn
                    manager.closeInput (index);
                    manager.openInput (index);
                }
        });
    EXPECT_TRUE (waitFor (
        [&]
        {
            peer.send (makeMessage (3));
            return listener.count >= 50;
        }));
    isDone = true;
    other.join();
    manager.messageListeners.remove (&listener);
}

} // namespace Tr
