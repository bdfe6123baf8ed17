// ctest: timeout=1500
#include "app/TwoHubs.h"
#include "support/LongTest.h"

using namespace support;
using std::chrono::seconds;

// What ends a session, by each protocol that has sessions of its own.
class SessionFaults : public TwoHubs, public testing::WithParamInterface<ProtocolWords>
{
protected:
    SessionFaults() : TwoHubs (GetParam()) {}
};

// A hub that was killed, or whose cable was out, plays on without a hand. With TARV_LONG_TEST five times, and
// also where the cable has to be out for long.
TEST_P (SessionFaults, playAgainAfterwards)
{
    connect();
    for (int round = 0; round < (isLongTest ? 5 : 1) && ! HasFatalFailure(); ++round)
    {
        killAndStart (0, seconds (round));
        killAndStart (1, seconds (round));
        if (isLongTest || protocol.longestSilence <= seconds (40))
            pullCable();
    }
    end (*connecting);
    end (*serving);
}

// Whoever ends it, while others go both ways, and also when it begins anew at once.
TEST_P (SessionFaults, endHeldNotes)
{
    for (const auto* computer : { &*server, &*client }) // Some peers don't say that they will be back.
        computer->save ("MIDI.network", "KeepDisconnectedVMIDIPorts", "1");
    connect();
    const std::pair<const Computer&, Words> cases[] = {
        { *server, { protocol.hosts + "Stop", protocol.hosts + "Start" } },
        { *client, { protocol.clients + "Stop", protocol.clients + "Start" } },
        { *client, { protocol.clients + "Disconnect", "host0", protocol.clients + "Connect", "host0" } },
    };
    for (const auto& [computer, commands] : cases)
    {
        SCOPED_TRACE (commands[0]);
        holdNote();
        for (int i = 0; i < 1000; ++i) // for a second or two
            for (const char* note : { "90 10 40", "80 10 40" })
            {
                atServer->play (note);
                atClient->play (note);
            }
        computer.command (commands);
        EXPECT_TRUE (hearsEnd (*atServer, seconds (20))) << tellStory();
        EXPECT_TRUE (hearsEnd (*atClient, seconds (20))) << tellStory();
        ASSERT_TRUE (plays()) << tellStory();
    }
    end (*connecting);
    end (*serving);
}

INSTANTIATE_TEST_SUITE_P (NetworkMidi2, SessionFaults, testing::Values (ProtocolWords{ "-nm2c", "-nm2h" }));
INSTANTIATE_TEST_SUITE_P (RtpMidi, SessionFaults,
                          testing::Values (ProtocolWords{
                              "-rtpc", "-rtph", { "-rtphEnableDiscoverable" }, seconds (70), seconds (25) }));
