// ctest: link=qtmnp timeout=600 address-only
#include "app/Impostors.h"

using MovingFriends = support::Impostors;

// A friend can get another address. It can also lose the card over which it plays, while it has a second one.
TEST_F (MovingFriends, areBackSoon)
{
    const auto expectBackAfter = [&] (const char* move, const std::function<void()>& begin) {
        expectMusicOfNow (*atStage, *atStudio, { move, 0, begin, [] {}, 6, true });
    };
    expectBackAfter ("the client has moved", [&] { hosts->moveTo (1, "10.66.0.71"); });
    expectBackAfter ("the server has moved", [&] { hosts->moveTo (0, "10.66.0.70"); });
    hosts->addSecondCard (1, "10.66.0.91");
    expectBackAfter ("the client has lost a card", [&] { hosts->removeFirstCard (1); });
    hosts->addSecondCard (0, "10.66.0.90");
    expectBackAfter ("the server has lost a card", [&] { hosts->removeFirstCard (0); });
    end (*atStudioHub);
    end (*atStageHub);
}

// The stranger gets no note, and not the password that the friend has stored.
TEST_F (MovingFriends, areBackSoonWhileAStrangerUsesTheirName)
{
    givePassword();
    const auto stranger = hosts->start (2, support::answerAsStage);
    const auto unplug = [&] { hosts->pullCable (0); };
    const auto plug = [&] { hosts->plugCable (0); };
    for (const double gap : { 3, 6, 8 })
        expectMusicOfNow (*atStage, *atStudio, { "the server's cable was out", gap, unplug, plug, 5 });
    expectMusicOfNow (
        *atStage, *atStudio,
        { "the server has moved", 0, [&] { hosts->moveTo (0, "10.66.0.70"); }, [] {}, 6, true });
    unplug();
    EXPECT_TRUE (stranger->waitForLine ("is called", std::chrono::seconds (40))) << story();
    hosts->moveTo (0, "10.66.0.80");
    plug();
    expectBack ("the server was away and has moved", std::chrono::seconds (15));
    stranger->send (SIGKILL);
    EXPECT_EQ (storyOf (*stranger).find ("has "), std::string::npos) << stranger->output();
    end (*atStudioHub);
    end (*atStageHub);
}

// "stage" has a new password, and there is no user at "studio" to type it. So "stage" calls, and is accepted.
TEST_F (MovingFriends, areMetWhenTheyWaitOutside)
{
    wantPassword();
    stage->command ({ "-netConnect", "host1" });
    joinInstruments();
    end (*atStudioHub);
    end (*atStageHub);
}
