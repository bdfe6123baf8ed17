// ctest: link=qtmnp timeout=300 address-only
#include "app/Impostors.h"

using std::chrono::seconds;
using support::Impostors;

TEST_F (Impostors, areNotLetInForAFriend)
{
    const auto stranger = hosts->start (2, support::callAsStudio);
    for (int i = 0; i < 3; ++i)
    {
        hosts->pullCable (1);
        std::this_thread::sleep_for (seconds (3)); // the time without a network
        hosts->plugCable (1);
        expectBack ("a cable was out for 3 s", seconds (12));
    }
    hosts->pullCable (1);
    EXPECT_TRUE (tells (*atStageHub, "Disconnected from \"host1\" (10.66.0.2:"));
    // This is the stranger, which tries to take the place of the client.
    EXPECT_TRUE (tells (*atStageHub, "incoming connection request from client 'host1"));
    EXPECT_NE (storyOf (*atStageHub).find ("(10.66.0.3) wants to connect"), std::string::npos) << story();
    hosts->plugCable (1);
    expectBack ("a friend was away", seconds (15));
    stranger->send (SIGKILL);
    EXPECT_EQ (storyOf (*stranger), "");
    end (*atStudioHub);
    end (*atStageHub);
}
