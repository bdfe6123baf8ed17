// ctest: link=qtmnp timeout=400 address-only
#include "app/Impostors.h"

using std::chrono::seconds;
using support::NetworkHosts;
using PosingStrangers = support::Impostors;

// The stranger is asked to prove that it is "stage". It forwards the question to the real "stage", or back to
// "studio".
TEST_F (PosingStrangers, getNothingForABorrowedProof)
{
    givePassword();
    const auto stranger = hosts->start (2, support::answerWithBorrowedProofs);
    for (const int gap : { 4, 15 })
    {
        hosts->pullCable (0);
        std::this_thread::sleep_for (seconds (gap)); // the time without a network
        hosts->plugCable (0);
        expectBack ("a cable was out for " + std::to_string (gap) + " s", seconds (30));
    }
    end (*atStageHub);
    EXPECT_TRUE (stranger->waitForLine ("borrows from the server at " + hosts->address (1), seconds (40)))
        << story();
    atStageHub = startHub (*stage);
    joinInstruments();

    stranger->send (SIGKILL);
    EXPECT_EQ (storyOf (*stranger).find ("has "), std::string::npos) << stranger->output();
    end (*atStudioHub);
    end (*atStageHub);
}

// The stranger answers in the place of "stage" while that is absent.
TEST_F (PosingStrangers, endNoFriendship)
{
    end (*atStudioHub);
    studio->save ("NetMIDI.SubPorts", "Ports", R"([{"Host":"host0","DirectPorts":["Keys Virtual"]}])");
    end (*atStageHub);
    stage->save ("MIDI.virtual", "UserPorts", R"(["Keys"])");
    atStageHub = startHub (*stage);
    atStudioHub = startHub (*studio);
    const auto playDirectly = [&]
    {
        support::Instrument keys (*stage, "Keys"), program (*studio, "host0:Keys Virtual");
        return keys.join() && program.join() && reaches (keys, program);
    };
    ASSERT_TRUE (playDirectly()) << story();

    const auto stranger = hosts->start (2, support::sayGoodbyeAsStage);
    end (*atStageHub);
    for (int i = 0; i < 2; ++i)
        ASSERT_TRUE (stranger->waitForLine ("is called", seconds (60))) << story();
    atStageHub = startHub (*stage);
    joinInstruments();
    EXPECT_TRUE (playDirectly()) << story();
    end (*atStudioHub);
    end (*atStageHub);
}

// "stage" accepts "studio" without a question. A stranger claims to have the host name of "studio".
TEST_F (PosingStrangers, areNotLetInForTheirHost)
{
    const auto restartWith = [&] (const std::string& lists)
    {
        end (*atStageHub);
        stage->save ("QTConductorNetwork", "Options",
                     ("<QTConductorNetwork>" + lists + "</QTConductorNetwork>").c_str());
        atStageHub = startHub (*stage);
        joinInstruments();
    };
    const std::string accepted = "<AcceptList><Client>host1</Client></AcceptList>";
    restartWith (accepted);
    const auto stranger =
        hosts->start (2, [] { return support::callAs ("Mallory", "m", NetworkHosts::address (0), "host1"); });
    EXPECT_TRUE (tells (*atStageHub, "\"Mallory\" (10.66.0.3) wants to connect"));

    // The user rejects the stranger.
    restartWith (accepted + "<RejectList><Client>Mallory</Client></RejectList>");
    EXPECT_TRUE (tells (*atStageHub, "Disconnected from \"Mallory\" (10.66.0.3"));
    EXPECT_TRUE (plays()) << story();
    stranger->send (SIGKILL);
    EXPECT_EQ (storyOf (*stranger), "");
    end (*atStudioHub);
    end (*atStageHub);
}
