#include "platform/system_notices.h"

#include "support/BusService.h"
#include "support/EventQueue.h"
#include "support/PseudoTerminal.h"
#include "support/WaitFor.h"

#include <future>
#include <gtest/gtest.h>
#include <optional>

using platform::SystemNotice;

namespace
{

class SystemNotices : public testing::Test
{
protected:
    ~SystemNotices() override { platform::setSystemListener (nullptr); }

    // Waits for the notice. It skips others, because serial ports report each change more than once.
    bool hears (const char* notice)
    {
        std::string heard;
        while (heard != notice && heard != "nothing came")
            heard = notices.next();
        return heard == notice;
    }

    void note (SystemNotice notice)
    {
        notices.add (notice == SystemNotice::serialPortsChanged ? "ports"
                     : notice == SystemNotice::goesToSleep      ? "sleep"
                     : notice == SystemNotice::isAwake          ? "awake"
                                                                : "addresses");
    }

    // All tests share this service, because the program looks for the bus only once, at its first question.
    static inline std::optional<support::LoginService> login;
    support::EventQueue notices;
    PseudoTerminal port;
};

} // namespace

TEST_F (SystemNotices, theComputerWaitsForTheFunctionBeforeItSleeps)
{
    login.emplace();
    std::promise<void> leave;
    auto mayLeave = leave.get_future().share();
    EXPECT_TRUE (platform::setSystemListener (
        [&, mayLeave] (SystemNotice notice)
        {
            note (notice);
            if (notice == SystemNotice::goesToSleep)
                mayLeave.wait();
        }));
    ASSERT_TRUE (support::waitFor ([] { return login->isLocked(); }));

    login->tell (true);
    EXPECT_TRUE (hears ("sleep"));
    EXPECT_TRUE (login->isLocked());
    leave.set_value();
    EXPECT_TRUE (support::waitFor ([] { return ! login->isLocked(); }));

    // The computer waits in this way each time.
    for (int i = 0; i < 3; ++i)
    {
        login->wakeUp();
        EXPECT_TRUE (hears ("awake"));
        ASSERT_TRUE (support::waitFor ([] { return login->isLocked(); }));
        EXPECT_TRUE (login->fallAsleep());
        EXPECT_TRUE (hears ("sleep"));
    }
    login->wakeUp();
    EXPECT_TRUE (support::waitFor ([] { return login->isLocked(); }));
}

// Without the function, the computer doesn't wait before it sleeps.
TEST_F (SystemNotices, theListenerIsNotCalledAfterItsRemoval)
{
    platform::setSystemListener ([this] (SystemNotice notice) { note (notice); });
    platform::setSystemListener (nullptr);
    notices.take(); // changes by other programs
    EXPECT_TRUE (login->fallAsleep());
    port.unplug();
    EXPECT_TRUE (notices.take().empty());
    login->wakeUp();
    EXPECT_TRUE (support::waitFor ([] { return login->isLocked(); }));
}

TEST_F (SystemNotices, serialPortsComeAndGoAlsoWithoutTheBus)
{
    platform::setSystemListener ([this] (SystemNotice notice) { note (notice); });
    for (int i = 0; i < 2; ++i)
    {
        port.unplug();
        EXPECT_TRUE (hears ("ports"));
        while (notices.next (std::chrono::milliseconds (100)) == "ports")
            ;
        port.plugIn();
        EXPECT_TRUE (hears ("ports"));
        login.reset();
    }
}
