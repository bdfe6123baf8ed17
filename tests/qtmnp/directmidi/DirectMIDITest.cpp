#include "foundation/ApplicationSettings.h"
#include "midi/ports/FakeFamily.h"
#include "midi/ports/RandomPhrase.h"
#include "midi/ports/TypeCodes.h"
#include "midi/routing/MIDIAliasManager.h"
#include "midi/virtual/ZMIDIFactory.h"
#include "netmidi/ports/PeerPortKeeper.h"
#include "qtmnp/HubFixture.h"
#include "qtmnp/directmidi/DirectMIDISubPortConsumer.h"
#include "qtmnp/directmidi/DirectMIDISubPortProvider.h"
#include "qtmnp/directmidi/NetMIDISubPortPersistence.h"
#include "support/LongTest.h"
#include "support/NetworkHosts.h"
#include "support/WaitFor.h"

#include <iostream>
#include <sstream>
#include <thread>

// There are two computers. One has a synthesizer, and the other one plays it.
namespace Tr
{

using support::NetworkHosts;

namespace
{

// Prints what arrives at a port, such as "Synth 3: 90 3C 40". Called on several threads.
void tellHeard (const Tarv::BString& port, const MIDIMessage& message)
{
    std::ostringstream line;
    line << port << " " << message.length << ": "
         << Tarv::BString::hexDump (message.data, static_cast<int> (message.length), 4) << "\n";
    std::cout << line.str() << std::flush;
}

// Prints what another program gets.
struct VirtualPortListener : MIDIMessageListener
{
    void receive (MIDIAlias* alias, MIDIMessage& message, bool&) override
    {
        if (alias->getFamilyCode() == TypeCode::ZMID)
            tellHeard (alias->getName(), message);
    }
};

class Synth : public FakeFamily
{
public:
    Synth()
    {
        plug (true, "Synth");
        plug (false, "Synth");
        onSend = [] (const MIDIMessage& message) { tellHeard ("Synth", message); };
    }
};

Bytes readMessage (const std::string& text)
{
    if (text != "long")
        return fromHex (text);
    Bytes sysEx (5000, 0x11);
    sysEx.front() = 0xF0;
    sysEx.back() = 0xF7;
    return sysEx;
}

void openPort (const char* peer, const char* name)
{
    for (;; std::this_thread::sleep_for (std::chrono::milliseconds (5)))
        for (const auto& session : TCP_MIDI_Transceiver::liveSessions())
            if (session->getRemoteIdentity().name == peer && session->getStatus().established)
            {
                session->getOrCreateSubPort ({ 2, 0, 3, name, {} })->requestOpen();
                return;
            }
}

int runHub (const std::string& settingsFile, bool hasSynth)
{
    auto& settings = *Tarv::ApplicationSettings::getInstance();
    Tarv::BIniFile file;
    file.path = settingsFile;
    file.loadFile();
    settings.loadFromIniFile (file);

    SubPorts_MMInit directMidi;
    MidiManager::registerInitializer (&directMidi);
    auto& midi = *MidiManager::instance();
    auto& bus = *ZMIDIFactory::instance();
    midi.addFactory (&bus);
    std::optional<Synth> synth;
    if (hasSynth)
        midi.addFactory (&synth.emplace());
    auto& consumer = *DirectMIDISubPortConsumer::instance();
    consumer.virtualPortMode = true;
    consumer.start();
    VirtualPortListener listener;
    midi.addOutputListener (&listener);
    midi.setStopped (false);

    auto& hub = *NetMidiManagerImpl::getInstance();
    hub.setAllowAllConnections (true);
    hub.startDiscovery();
    hub.startServer();

    for (std::string line; std::getline (std::cin, line);)
    {
        std::istringstream words (line);
        std::string command, value;
        std::getline (words >> command >> std::ws, value);
        if (command == "connect")
            hub.connect (value.c_str());
        else if (command == "open")
            openPort ("host0", value.c_str());
        else if (command == "wait")
        {
            while (! isReady (value))
                std::this_thread::sleep_for (std::chrono::milliseconds (5));
            std::cout << "ready" << std::endl;
        }
        else if (command == "play")
        {
            const auto bytes = readMessage (value);
            if (synth)
                synth->receive ("Synth", bytes);
            else
                play ("host0:Synth", bytes);
        }
    }
    midi.setStopped (true, true);
    NetMIDISubPortPersistence::instance()->onSaveSettings (settings);
    settings.saveToIniFile (file);
    file.save();
    hub.shutdown();
    delete &hub;
    delete NetMIDISubPortPersistence::getExisting();
    delete DirectMIDISubPortProvider::getExisting();
    delete &consumer;
    delete PeerPortKeeper::getExisting();
    synth.reset();
    delete &midi;
    delete &bus;
    return testing::Test::HasFailure();
}

} // namespace

TEST (DirectMIDI, OpensAgainAfterBothProgramsWereRestarted)
{
    NetworkHosts hosts (2);
    const std::string home = std::getenv ("HOME");
    for (const bool isFirst : { true, false })
    {
        const auto owner = hosts.start (0, [&] { return runHub (home + "/host0.ini", true); });
        const auto player = hosts.start (1, [&] { return runHub (home + "/host1.ini", false); });
        player->writeLine ("connect host0");
        if (isFirst)
            player->writeLine ("open Synth");
        player->writeLine ("wait host0:Synth");
        EXPECT_TRUE (player->waitForLine ("ready")) << player->output();
        for (const std::string message : { "90 3C 40", "long", "80 3C 00" })
        {
            const auto heard = message == "long" ? "5000: F0 11 11 11..." : "3: " + message;
            player->writeLine ("play " + message);
            EXPECT_TRUE (owner->waitForLine ("Synth " + heard)) << owner->output() << player->output();
            owner->writeLine ("play " + message);
            EXPECT_TRUE (player->waitForLine ("host0:Synth Virtual Out " + heard))
                << owner->output() << player->output();
        }
        EXPECT_EQ (player->finish(), 0) << player->output();
        EXPECT_EQ (owner->finish(), 0) << owner->output();
    }
}

// Both computers play random phrases to each other, while cables are unplugged and the network pauses. Some
// interruptions are so long that the session ends. After each phrase, nothing may be on at either computer.
class DirectMIDIPhrases : public testing::TestWithParam<int>
{
protected:
    struct Side
    {
        std::unique_ptr<support::HostProcess> hub;
        std::string port; // where it hears the other side
        RandomPlayer player;
        Sounding sounding{};
        bool hasHeardLast = false;
    };

    void play (Side& side, const Bytes& message)
    {
        story.note (side.port + " plays " + toText (message));
        side.hub->writeLine ("play " + toText (message));
    }

    // Whether all has arrived and ended. A wheel may stay bent if it was centred while there was no session,
    // because it may be a fader.
    bool isSilent (Side& side)
    {
        while (const auto line = side.hub->readLine (100ms))
            if (line->starts_with (side.port))
            {
                story.note ("    " + *line);
                const auto message = toMessage (line->substr (line->find (": ") + 2));
                side.sounding.follow (message);
                side.hasHeardLast |= message == last;
            }
        return side.hasHeardLast && (side.sounding & ~faders).none();
    }

    NetworkHosts hosts{ 2 };
    support::RandomStory story{ GetParam() };
    const Bytes last{ 0xB0, 2, 1 }; // the message after each phrase
};

TEST_P (DirectMIDIPhrases, End)
{
    const std::string home = std::getenv ("HOME");
    const auto start = [&] (int host, bool hasSynth) {
        return hosts.start (host,
                            [=] { return runHub (home + "/phrases" + std::to_string (host), hasSynth); });
    };
    std::array<Side, 2> sides{ { { start (0, true), "Synth ", RandomPlayer (story) },
                                 { start (1, false), "host0:Synth Virtual Out ", RandomPlayer (story) } } };
    for (const auto* command : { "connect host0", "open Synth", "wait host0:Synth" })
        sides[1].hub->writeLine (command);
    ASSERT_TRUE (sides[1].hub->waitForLine ("ready")) << sides[1].hub->output();

    const struct
    {
        const char* what;
        std::function<void()> begin, end;
    } gaps[] = {
        { "the network pauses", [&] { hosts.pauseNetwork(); }, [&] { hosts.resumeNetwork(); } },
        { "the synth's computer is unplugged", [&] { hosts.pullCable (0); }, [&] { hosts.plugCable (0); } },
        { "the player's computer is unplugged", [&] { hosts.pullCable (1); }, [&] { hosts.plugCable (1); } },
    };

    const auto playFor = [&] (int duration)
    {
        for (int pause = 0; duration >= 0; duration -= pause)
        {
            for (auto& side : sides)
                play (side, side.player.play());
            pause = 1 + story.roll (story.isOneIn (3) ? 500 : 5);
            std::this_thread::sleep_for (std::chrono::milliseconds (pause));
        }
    };
    for (int i = 0; i < 3; ++i)
    {
        const auto& gap = gaps[story.roll (3)];
        playFor (200);
        story.note (gap.what);
        gap.begin();
        playFor (story.isOneIn (4) ? 16000 : story.roll (2000));
        gap.end();
        story.note ("it is over");
    }
    playFor (200);
    for (auto& side : sides)
        for (const auto& ending : side.player.release())
            play (side, ending);
    for (size_t i : { 0, 1 })
        EXPECT_TRUE (support::waitFor (
            [&]
            {
                play (sides[1 - i], last);
                return isSilent (sides[i]);
            }))
            << toText (sides[i].sounding) << " hangs at " << sides[i].port << story;
}

INSTANTIATE_TEST_SUITE_P (Seeds, DirectMIDIPhrases, testing::Range (0, support::isLongTest ? 200 : 2));

} // namespace Tr
