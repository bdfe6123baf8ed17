#include "platform/linux/bus/notices.h"

#include "support/NoticeBoard.h"
#include "support/WaitFor.h"

#include <gtest/gtest.h>

// A notice asks the user about a tablet. Meanwhile a stranger called "e" and a friend called "Tab" leave.
TEST (Notices, goWithThePeerThatTheyAreAbout)
{
    support::NoticeBoard board;
    platform::Notices notices ([] {});
    const auto waitUntil = [&] (auto&& isTrue)
    {
        return support::waitFor (
            [&]
            {
                notices.handleEvents();
                return isTrue();
            });
    };

    notices.show ("Hub", "Incoming connection from 'Tablet'. Accept?", "Tablet");
    notices.show ("Hub", "Connected to 'Tab'.", "Tab");
    ASSERT_TRUE (waitUntil ([&] { return board.getShown().size() == 2; }));
    for (const char* leaving : { "e", "", "Tab" })
        notices.withdraw (leaving);
    EXPECT_TRUE (waitUntil ([&] { return ! board.holds ("'Tab'"); }));
    EXPECT_TRUE (board.holds ("Tablet"));

    // Withdrawn at once, before the desktop has given the notice a number.
    notices.show ("Hub", "Disconnected from 'Keys'.", "Keys");
    notices.withdraw ("Keys");
    EXPECT_TRUE (waitUntil ([&] { return ! board.holds ("Keys"); }));
    notices.withdraw ("Tablet");
    EXPECT_TRUE (waitUntil ([&] { return board.getShown().empty(); }));
}
