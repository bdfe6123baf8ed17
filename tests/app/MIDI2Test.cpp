// ctest: timeout=300
#include "app/Program.h"
#include "foundation/BIniFile.h"
#include "midi2/Hex.h"
#include "support/JackServer.h"
#include "support/WaitFor.h"

#include <chrono>
#include <csignal>
#include <fstream>
#include <gmock/gmock.h>
#include <string>

// MIDI 2.0 devices of the program itself. Instruments and programs at a JACK server send them requests.
using std::chrono::milliseconds;
using std::chrono::steady_clock;
using support::Bytes;
using support::JackPeer;
using support::LaunchedProgram;
using tested::program;
using Tr::fromHex;

namespace
{

LaunchedProgram hub (std::vector<std::string> words)
{
    words.insert (words.begin(), program);
    return LaunchedProgram (words);
}

Bytes discovery()
{
    return fromHex ("F07E7F0D7001"
                    "6F1B2F05"
                    "7F7F7F7F"
                    "000102"
                    "0100"
                    "0200"
                    "03000000"
                    "0C"
                    "00040000"
                    "F7");
}

// Returns the next MIDI-CI message of this kind, or an empty one if none comes.
Bytes hear (JackPeer& peer, uint8_t kind, milliseconds longest = std::chrono::seconds (20))
{
    for (;;)
    {
        const auto message = peer.receive (longest);
        if (message.empty() || (message.size() > 14 && message[0] == 0xF0 && message[4] == kind))
            return message;
    }
}

} // namespace

TEST (MIDI2, anInstrumentFindsTheHub)
{
    support::JackServer server;
    JackPeer synth ("synth", JackPeer::Kind::hardware);
    auto running = hub ({ "-verbose" });
    ASSERT_TRUE (running.waitFor ("MIDIManager started."));
    ASSERT_TRUE (
        support::waitFor ([] { return hub ({ "-list" }).finish().find ("synth:out") != std::string::npos; }));
    auto command = hub ({ "-midi2AddProxy", "Me", "synth:out", "synth:in", "-midi2SetType", "Me", "Myself",
                          "-midi2SetCiIds", "Me", "8192000", "1", "2", "3", "-midi2Start" });

    const auto first = hear (synth, 0x70);
    const auto begin = steady_clock::now();
    ASSERT_EQ (first.size(), 31u);
    EXPECT_EQ (Bytes (first.begin() + 14, first.begin() + 25), fromHex ("7D0000"
                                                                        "0100"
                                                                        "0200"
                                                                        "03000000"));
    EXPECT_EQ (hear (synth, 0x70), first);
    const std::chrono::duration<double> pause = steady_clock::now() - begin;
    EXPECT_NEAR (pause.count(), 3, 1);
    command.finish();

    synth.receive (milliseconds (50));
    const auto asked = steady_clock::now();
    synth.send (discovery());
    const auto reply = hear (synth, 0x71);
    const std::chrono::duration<double, std::milli> time = steady_clock::now() - asked;
    EXPECT_EQ (Bytes (reply.begin() + 14, reply.end()), Bytes (first.begin() + 14, first.end()));
    EXPECT_LT (time.count(), 5000);
    std::printf ("answered after %.1f ms\n", time.count());

    hub ({ "-close" }).finish();
    const auto farewell = hear (synth, 0x7E);
    ASSERT_EQ (farewell.size(), 19u);
    EXPECT_EQ (Bytes (farewell.begin() + 14, farewell.begin() + 18),
               Bytes (first.begin() + 6, first.begin() + 10));
    running.finish();
}

// A program plays a synth that has no MIDI-CI, over the routes of the hub.
TEST (MIDI2, aProxyAnswersForASynth)
{
    Tarv::BIniFile file;
    file.path = tested::settingsPath;
    file.setString ("MIDI.virtual", "UserPorts", R"(["App"])");
    file.setString ("MIDI.routesets", "CurrentOutsideProject",
                    R"([{"src":{"name":"App Virtual In","input":true},"dst":{"name":"synth:in"}},)"
                    R"({"src":{"name":"synth:out","input":true},"dst":{"name":"App Virtual Out"}}])");
    ASSERT_TRUE (file.save());
    const auto properties = std::string (getenv ("HOME")) + "/properties.json";
    const std::string text (100000, 'x');
    std::ofstream (properties) << R"({"Größe":{"ü":")" << text << R"("}})";

    support::JackServer server;
    JackPeer synth ("synth", JackPeer::Kind::hardware), app ("app");
    auto running = hub ({ "-verbose" });
    ASSERT_TRUE (app.connect ("app:out", "TarvNet:App (play)") && app.connect ("TarvNet:App", "app:in"));
    ASSERT_TRUE (running.waitFor ("MIDIManager started."));
    hub ({ "-midi2AddProxy", "Synth", "synth:out", "synth:in", "-midi2SetCiIds", "Synth", "258", "1", "2",
           "3", "-midi2EnablePropertyExchange", "Synth", "-midi2SetProperties", "Synth", properties.c_str(),
           "-midi2Start" })
        .finish();
    const auto found = hear (app, 0x70);
    ASSERT_FALSE (found.empty());
    EXPECT_EQ (found[25], 0x08) << "It offers Property Exchange.";
    const Bytes own (found.begin() + 6, found.begin() + 10);
    app.send (discovery());
    ASSERT_FALSE (hear (app, 0x71).empty());

    const auto ask = [&] (const std::string& resource)
    {
        const auto header = "{\"resource\":\"" + resource + "\"}";
        auto message = fromHex ("F07E7F0D34016F1B2F05");
        message.insert (message.end(), own.begin(), own.end());
        message.push_back (1);
        message.push_back (static_cast<uint8_t> (header.size()));
        message.push_back (0);
        message.insert (message.end(), header.begin(), header.end());
        const auto end = fromHex ("010001000000F7");
        message.insert (message.end(), end.begin(), end.end());
        app.send (message);

        std::string body;
        for (int number = 0, count = 1; number < count;)
        {
            const auto part = hear (app, 0x35);
            if (part.size() < 24)
                return "lost after " + std::to_string (number);
            EXPECT_LE (part.size(), 512u);
            EXPECT_TRUE (
                std::all_of (part.begin() + 1, part.end() - 1, [] (uint8_t byte) { return byte < 0x80; }));
            const size_t place = 17u + part[15] + part[16] * 128u;
            count = part[place] + part[place + 1] * 128;
            EXPECT_EQ (part[place + 2] + part[place + 3] * 128, ++number);
            body.append (part.begin() + static_cast<std::ptrdiff_t> (place) + 6, part.end() - 1);
        }
        return body;
    };
    EXPECT_EQ (ask ("ResourceList"), R"([{"resource":"Gr\u00F6\u00DFe"}])");
    EXPECT_EQ (ask (R"(Gr\u00F6\u00DFe)"), R"({"\u00FC":")" + text + R"("})");
    while (! synth.receive (milliseconds (50)).empty())
        ; // the synth gets the requests too
    running.end (SIGTERM);
}
