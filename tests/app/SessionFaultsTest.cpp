// ctest: timeout=1500
#include "app/TwoHubs.h"
#include "support/LongTest.h"

using namespace support;
using std::chrono::seconds;

// Faults that end a session, for each protocol that has sessions of its own.
class SessionFaults : public TwoHubs, public testing::WithParamInterface<ProtocolWords>
{
protected:
    SessionFaults() : TwoHubs (GetParam()) {}
};

// If a hub was killed or its cable was out, it plays on without the user. With TARV_LONG_TEST this is
// repeated five times, and cables are also pulled for protocols that notice it late.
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

// Held notes end, whichever side ends the session, while other notes go both ways, and also when the session
// begins again at once.
TEST_P (SessionFaults, endHeldNotes)
{
    // The ports must stay, although some peers don't say that they will be back.
    for (const auto* computer : { &*server, &*client })
        computer->save ("MIDI.network", "KeepDisconnectedVMIDIPorts", "1");
    connect();
    const std::pair<const Computer&, TypedCommands> cases[] = {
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
