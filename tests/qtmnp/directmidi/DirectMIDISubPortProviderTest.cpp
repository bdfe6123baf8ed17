#include "qtmnp/directmidi/DirectMIDISubPortProvider.h"

#include "DirectFixture.h"
#include "midi/ports/TypeCodes.h"
#include "netmidi/devices/FakeNetFamily.h"
#include "qtmnp/directmidi/MidiDeviceBridge.h"

#include <thread>

using namespace Tr;
using qtmnp::SubPortOpenReply;
using testing::Contains;
using testing::ElementsAre;
using testing::Not;

namespace
{

class DirectProvider : public DirectFixture
{
protected:
    // Returns the next list that the peer gets. Its entries look like "NAME DIRECTIONS/KIND".
    static std::vector<std::string> readList (RawPeer& peer)
    {
        qtmnp::SubPortListReader reader;
        for (;;)
        {
            const auto page = qtmnp::SubPortListPage::read (peer.waitFor (QTMNP_MT_SubPortList).payload);
            if (! page)
                return { "no list" };
            if (const auto list = reader.add (*page))
            {
                std::vector<std::string> names;
                for (const auto& port : *list)
                    names.push_back (std::string (port.name.c_str()) + " " + std::to_string (port.directions)
                                     + "/" + std::to_string (port.portKind));
                return names;
            }
        }
    }

    static void subscribe (const RawPeer& peer)
    {
        peer.send (QTMNP_MT_SubPortListSubscribe, qtmnp::SubPortListSubscribe{ 2, true }.write());
    }

    static void ask (const RawPeer& peer, const char* name, uint16_t directions = both, uint16_t index = 4)
    {
        peer.send (QTMNP_MT_SubPortOpen, qtmnp::SubPortOpen{ 2, directions, index, name }.write());
    }

    // Returns the answer to a request, such as "open 3 of 3" or "closed: port vanished".
    static std::string readAnswer (RawPeer& peer, SubPortOpenReply* whole = nullptr)
    {
        const auto message = peer.waitFor ({ QTMNP_MT_SubPortOpenReply, QTMNP_MT_SubPortClose });
        if (const auto closed = qtmnp::SubPortClose::read (message.payload);
            closed && message.type == QTMNP_MT_SubPortClose)
            return std::string ("closed: ") + QTMNP_SubPort::reasonName (closed->reason).c_str();
        const auto reply = SubPortOpenReply::read (message.payload);
        if (! reply)
            return "nothing";
        if (whole != nullptr)
            *whole = *reply;
        return "open " + std::to_string (reply->open) + " of " + std::to_string (reply->offered)
               + (reply->reason == 0
                      ? std::string()
                      : std::string (": ") + QTMNP_SubPort::reasonName (reply->reason).c_str());
    }
};

} // namespace

TEST (BridgeAnswer, GrantsWhatIsOpen)
{
    using Answer = BridgeAnswer;

    const struct
    {
        Answer::Progress inSide, outSide;
        int granted, reason;
        bool isFinal;
    } cases[] = {
        { Answer::open, Answer::open, 3, 0, false },
        { Answer::open, Answer::opening, 1, 0, false },
        { Answer::notOffered, Answer::open, 2, 0, false },
        { Answer::opening, Answer::notRequested, 0, 8, false },
        { Answer::notOffered, Answer::opening, 0, 9, false },
        { Answer::notRequested, Answer::notOffered, 0, 9, true },
        { Answer::gone, Answer::notOffered, 0, 6, true },
    };

    for (const auto& [inSide, outSide, granted, reason, isFinal] : cases)
    {
        const auto answer = Answer::decide (inSide, outSide);
        EXPECT_EQ (answer.granted, granted);
        EXPECT_EQ (answer.reason, reason);
        EXPECT_EQ (answer.isFinal, isFinal);
    }
}

// Each peer sees all ports except its own.
TEST_F (DirectProvider, ListsThePortsOfThisComputer)
{
    FakeFamily system (TypeCode::MIDI), excluded (TypeCode::M2NH);
    manager.addFactory (&system);
    manager.addFactory (&excluded);
    DirectMIDISubPortProvider::instance()->excludeFamily (TypeCode::M2NH);
    system.plug (true, "USB MIDI 2");
    system.plug (false, "Wave 10");
    system.plug (false, "wave 9");
    excluded.plug (true, "Host port");
    family.plug (true, "Keys In");
    family.plug (false, "Keys Out");
    bus.addPort ("Studio:Old", {}, true);
    manager.refreshDeviceList();

    auto studio = enter ("Studio"), other = enter ("Other");
    subscribe (studio);
    EXPECT_THAT (readList (studio), ElementsAre ("Keys 3/1", "USB MIDI 2 1/4", "wave 9 2/1", "Wave 10 2/1"));
    subscribe (other);
    EXPECT_THAT (readList (other), Contains ("Studio:Old Virtual Out 2/3"));

    // If this computer has opened a port of one peer, it offers that port to other peers, but never back to
    // the first one.
    subscribe (studio);
    readList (studio);
    const auto pads = server.session()->getOrCreateSubPort ({ 2, 1, both, "Pads", {} });
    pads->requestOpen();
    answerOpen (other, 0, both, both);
    for (auto list = readList (studio); ! testing::Value (list, Contains ("Other:Pads 3/1"));)
        ASSERT_THAT (list = readList (studio), Not (ElementsAre ("no list")));
    while (readList (other).size() != 5)
        ;
    system.unplug (false, "wave 9");
    manager.refreshDeviceList();
    auto list = readList (other);
    while (list.size() == 5) // lists that were sent before
        list = readList (other);
    EXPECT_THAT (list,
                 ElementsAre ("Keys 3/1", "Studio:Old Virtual Out 2/3", "USB MIDI 2 1/4", "Wave 10 2/1"));
    server.stop();
    manager.setStopped (true, true);
}

// The peer is connected over another protocol, too. If it could open its own port here, its MIDI would run in
// a circle.
TEST_F (DirectProvider, OffersAPeerNoWayBackToItself)
{
    FakeNetFamily otherProtocol;
    manager.addFactory (&otherProtocol);
    otherProtocol.enabled = true;
    otherProtocol.report (true, "Studio", "127.0.0.1").connect();
    EXPECT_TRUE (waitFor ([&] { return hasPort (true, "From Studio"); }));

    auto studio = enter ("Studio"), other = enter ("Other");
    subscribe (other);
    EXPECT_THAT (readList (other), ElementsAre ("Studio 3/1"));
    subscribe (studio);
    EXPECT_THAT (readList (studio), ElementsAre());
    server.stop();
    manager.setStopped (true, true);
}

// For other programs, the virtual port of an absent peer stays. It isn't offered to other computers.
TEST_F (DirectProvider, OffersNoPortOfAnAbsentPeer)
{
    struct Keys : PeerPort::Owner
    {
        explicit Keys (MidiManager& midiManager) : manager (midiManager) {}

        PeerPort::Ends findOwnPorts() override
        {
            return { manager.getDevice (manager.findDeviceIndex ("Keys", true), true),
                     manager.getDevice (manager.findDeviceIndex ("Keys", false), false) };
        }

        MidiManager& manager;
    } keys (manager);

    plug (true, "Keys");
    plug (false, "Keys");
    settings.getSection ("MIDI.network")->setBool ("KeepDisconnectedVMIDIPorts", true);
    auto other = enter ("Other");
    subscribe (other);
    EXPECT_THAT (readList (other), ElementsAre ("Keys 3/1"));

    PeerPort port (keys, "rtpmidi");
    PeerPort::State state;
    state.peer = Peers::instance()->find ("Stage", "stage", {});
    state.name = "Stage";
    for (const auto link : { PeerPort::Link::stands, PeerPort::Link::over })
    {
        state.link = link;
        port.set (state);
        EXPECT_TRUE (waitFor ([&] { return port.findVirtualPorts().input != nullptr; }));
        const auto* last = link == PeerPort::Link::stands ? "Pads" : "Synth";
        plug (true, last);
        for (auto list = readList (other);; list = readList (other))
        {
            ASSERT_THAT (list, testing::Each (Not (testing::HasSubstr ("Stage"))));
            ASSERT_THAT (list, Not (ElementsAre ("no list")));
            if (testing::Value (list, Contains (std::string (last) + " 1/1")))
                break;
        }
    }
    port.end();
    server.stop();
    manager.setStopped (true, true);
}

TEST_F (DirectProvider, OpensWhatAPeerAsksFor)
{
    plug (true, "Synth");
    plug (false, "Synth");
    plug (true, "Pedal");
    plug (true, "B\xFCgel\n"); // Peers get this name as valid text, and request the port by that text.
    auto peer = enter();
    ask (peer, "synth", both, 4);
    SubPortOpenReply reply;
    EXPECT_EQ (readAnswer (peer, &reply), "open 3 of 3");
    EXPECT_EQ (reply.requesterIndex, 4);

    ASSERT_TRUE (family.receive ("Synth", { 0x90, 0x3C, 0x40 }));
    EXPECT_EQ (peer.waitFor (QTMNP_MT_SubPortData).payload, fromHex ("02 00 00 04 90 3C 40"));
    play (peer, reply.providerIndex, { 0x80, 0x3C, 0x40 });
    std::vector<Bytes> sent;
    EXPECT_TRUE (waitFor ([&] { return ! (sent = family.takeSent ("Synth")).empty(); }));
    EXPECT_THAT (sent, ElementsAre (Bytes{ 0x80, 0x3C, 0x40 }));

    ask (peer, "synth", both, 4);
    EXPECT_EQ (readAnswer (peer), "open 3 of 3: port is already open");
    ask (peer, "Pedal", both, 5);
    EXPECT_EQ (readAnswer (peer), "open 1 of 1");
    ask (peer, "B\xC3\xBCgel?", both, 8);
    EXPECT_EQ (readAnswer (peer), "open 1 of 1");
    ask (peer, "Pedal", out, 6);
    EXPECT_EQ (readAnswer (peer), "closed: direction not supported");
    ask (peer, "Nothing", both, 7);
    EXPECT_EQ (readAnswer (peer), "closed: port vanished");

    // Ports that aren't needed any more are closed. Before that, the held notes of the peer are ended.
    play (peer, reply.providerIndex, { 0x90, 0x3C, 0x40 });
    peer.send (QTMNP_MT_SubPortClose, qtmnp::SubPortClose{ 2, 4, reply.providerIndex, 1 }.write());
    EXPECT_TRUE (
        waitFor ([&] { return ! family.isOpen (true, "Synth") && ! family.isOpen (false, "Synth"); }));
    EXPECT_THAT (family.takeSent ("Synth"),
                 ElementsAre (Bytes{ 0x90, 0x3C, 0x40 }, Bytes{ 0x80, 0x3C, 0x40 }));
    EXPECT_TRUE (family.isOpen (true, "Pedal"));
    peer.close();
    EXPECT_TRUE (waitFor ([&] { return ! family.isOpen (true, "Pedal"); }));
}

TEST_F (DirectProvider, LeavesOutWhatIsOverAfterASilence)
{
    const ManualClock clock;
    plug (false, "Synth");
    auto peer = enter();
    ask (peer, "Synth", out);
    SubPortOpenReply reply;
    EXPECT_EQ (readAnswer (peer, &reply), "open 2 of 2");
    ManualClock::now = ManualClock::now + 4;
    peer.waitFor (QTMNP_MT_CapsRequest);
    ManualClock::now = ManualClock::now + 2;

    play (peer, reply.providerIndex, fromHex ("90 3C 40 90 3E 40 80 3C 40 B0 07 64"));
    std::vector<Bytes> sent;
    const auto isAny = [&] { return ! (sent = family.takeSent ("Synth")).empty(); };
    EXPECT_TRUE (waitFor (isAny));
    EXPECT_THAT (sent, ElementsAre (Bytes{ 0xB0, 7, 0x64 }));
    EXPECT_TRUE (waitFor (isAny));
    EXPECT_THAT (sent, ElementsAre (Bytes{ 0x90, 0x3E, 0x40 }));
}

TEST_F (DirectProvider, GrantsLaterWhatOpensLater)
{
    plug (true, "Synth");
    plug (false, "Synth");
    family.setAnswer (FakeFamily::opensLater);
    auto peer = enter();
    ask (peer, "Synth");
    EXPECT_EQ (readAnswer (peer), "open 0 of 3: error opening port");
    family.finishOpen (false, "Synth", true);
    EXPECT_EQ (readAnswer (peer), "open 2 of 3");
    family.finishOpen (true, "Synth", true);
    EXPECT_EQ (readAnswer (peer), "open 3 of 3");
}

TEST_F (DirectProvider, FollowsThePlug)
{
    plug (true, "Synth");
    auto peer = enter();
    ask (peer, "Synth", in);
    EXPECT_EQ (readAnswer (peer), "open 1 of 1");
    const auto nextOffer = [&]
    {
        const auto flags = qtmnp::SubPortFlags::read (peer.waitFor (QTMNP_MT_SubPortFlags).payload);
        return flags ? flags->offered : 99;
    };
    for (const bool isPlug : { true, false })
    {
        isPlug ? unplug (true, "Synth") : manager.setStopped (true, true);
        EXPECT_EQ (nextOffer(), 0);
        isPlug ? plug (true, "Synth") : manager.setStopped (false);
        EXPECT_EQ (nextOffer(), in);
        ask (peer, "Synth", in);
        EXPECT_EQ (readAnswer (peer), "open 1 of 1");
        EXPECT_TRUE (family.receive ("Synth", { 0x90, 0x3C, 0x40 }));
        EXPECT_EQ (peer.waitFor (QTMNP_MT_SubPortData).payload, fromHex ("02 00 00 04 90 3C 40"));
    }
}

TEST_F (DirectProvider, HidesAPeersOwnPorts)
{
    bus.addPortPair ("Studio:Old", true);
    manager.refreshDeviceList();
    auto studio = enter ("Studio"), other = enter ("Other");
    ask (studio, "Studio:Old Virtual");
    EXPECT_EQ (readAnswer (studio), "closed: port vanished");
    ask (other, "Studio:Old Virtual");
    EXPECT_EQ (readAnswer (other), "open 3 of 3");
}

// Peers leave while MIDI flows both ways.
TEST_F (DirectProvider, SurvivesPeersThatLeave)
{
    plug (true, "Synth");
    plug (false, "Synth");
    family.onSend = [] (const MIDIMessage&) {};
    std::atomic<bool> isOver{ false };
    std::thread playing (
        [&]
        {
            while (! isOver)
                if (! family.receive ("Synth", { 0x90, 0x3C, 0x40 }))
                    std::this_thread::yield();
        });
    for (int i = 0; i < 20; ++i)
    {
        auto peer = enter();
        ask (peer, "Synth");
        // A direction that still closes for the peer before is granted after it has opened again.
        SubPortOpenReply reply;
        auto answer = readAnswer (peer, &reply);
        while (answer.starts_with ("open") && reply.open != both)
            answer = readAnswer (peer, &reply);
        EXPECT_EQ (answer, "open 3 of 3");
        for (int n = 0; n < 50; ++n)
            play (peer, reply.providerIndex, { 0x90, 0x3C, 0x40 });
        EXPECT_EQ (peer.waitFor (QTMNP_MT_SubPortData).type, QTMNP_MT_SubPortData);
        if (i % 2 == 0)
            peer.close();
        else
            server.session()->onError ("user disconnected on server");
    }
    isOver = true;
    playing.join();
}
