// ctest: link=qtmnp timeout=300 address-only
#include "app/Impostors.h"

using std::chrono::seconds;
using support::Impostors;
using support::NetworkHosts;

TEST_F (Impostors, areNotLetInForAFriend)
{
    const auto stranger = hosts->start (2, support::callAsStudio);
    for (int i = 0; i < 3; ++i)
    {
        pullFor (1, seconds (3));
        expectBack ("a cable was out for 3 s", seconds (12));
    }
    pullFor (1, seconds (20));
    EXPECT_NE (storyOf (*atStageHub).find ("(10.66.0.3) wants to connect"), std::string::npos)
        << atStageHub->output();
    expectBack ("a cable was out for 20 s", seconds (15));
    stranger->send (SIGKILL);
    EXPECT_EQ (storyOf (*stranger), "");
    end (*atStudioHub);
    end (*atStageHub);
}

TEST_F (Impostors, getNoPasswordAndNoNote)
{
    stage->command ({ "-netPassword", "secret" });
    end (*atStudioHub);
    atStudioHub = studio->start ({});
    ASSERT_TRUE (atStudioHub->waitForLine ("requires password")) << story();
    studio->command ({ "-netSendPassword", "secret" });
    joinInstruments();

    const auto stranger = hosts->start (2, support::answerAsStage);
    pullFor (0, seconds (25));
    EXPECT_TRUE (stranger->waitForLine ("is called", std::chrono::milliseconds (1)))
        << "It has waited in vain.";
    expectBack ("a server was away for 25 s", seconds (15));
    hosts->removeAddress (0, NetworkHosts::address (0) + "/24");
    hosts->addAddress (0, "10.66.0.77/24");
    expectBack ("a server has moved", seconds (30));
    stranger->send (SIGKILL);
    EXPECT_EQ (storyOf (*stranger).find ("has "), std::string::npos) << stranger->output();
    end (*atStudioHub);
    end (*atStageHub);
}
