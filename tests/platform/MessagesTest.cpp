#include "platform/messages.h"

#include "platform/desktop.h"
#include "support/PseudoTerminal.h"

#include <gmock/gmock.h>
#include <thread>
#include <tuple>
#include <utility>

using namespace platform;

namespace
{
constexpr int longest = 10000; // ms

class Messages : public testing::Test
{
protected:
    ~Messages() override
    {
        closeMessageWindow (first);
        closeMessageWindow (second);
    }

    // The next message but notices about serial ports, which may still come from the test before.
    static bool next (WindowMessage& found, int milliseconds = longest)
    {
        while (nextWindowMessage (found, milliseconds))
            if (found.message != devicesChanged)
                return true;
        return false;
    }

    // The next message with this number, whatever comes before.
    static bool waitFor (uint32_t message, WindowMessage& found)
    {
        while (nextWindowMessage (found, longest))
            if (found.message == message)
                return true;
        return false;
    }

    // The notices begin with the first window, so the folder that they watch is chosen before it.
    PseudoTerminal port;
    MessageWindow first = openMessageWindow();
    MessageWindow second = openMessageWindow();
};
} // namespace

TEST_F (Messages, arriveInTheOrderOfPosting)
{
    EXPECT_TRUE (postMessage (first, firstFreeMessage, 1, -1));
    EXPECT_TRUE (postMessage (second, firstFreeMessage + 1, 2, -2));
    EXPECT_TRUE (postMessage (nullptr, firstFreeMessage + 2, 0, 0));
    postToAllWindows (firstFreeMessage + 3, 3, 0);

    const std::tuple<MessageWindow, uint32_t, uintptr_t, intptr_t> expected[] = {
        { first, firstFreeMessage, 1, -1 },      { second, firstFreeMessage + 1, 2, -2 },
        { nullptr, firstFreeMessage + 2, 0, 0 }, { first, firstFreeMessage + 3, 3, 0 },
        { second, firstFreeMessage + 3, 3, 0 },
    };
    for (const auto& message : expected)
    {
        WindowMessage found;
        ASSERT_TRUE (next (found));
        EXPECT_EQ (std::tuple (found.window, found.message, found.detail, found.extra), message);
    }

    WindowMessage none;
    EXPECT_FALSE (next (none, 1));
}

TEST_F (Messages, ofAClosedWindowAreDropped)
{
    postMessage (first, firstFreeMessage, 0, 0);
    postMessage (second, firstFreeMessage, 0, 0);
    closeMessageWindow (first);
    EXPECT_FALSE (postMessage (first, firstFreeMessage, 0, 0));

    const auto closed = std::exchange (first, openMessageWindow());
    EXPECT_NE (first, closed);

    WindowMessage found;
    ASSERT_TRUE (next (found));
    EXPECT_EQ (found.window, second);
    EXPECT_FALSE (next (found, 1));
}

TEST_F (Messages, wakeAWaitingThread)
{
    std::thread poster ([] { postMessage (nullptr, firstFreeMessage, 0, 0); });
    WindowMessage found;
    EXPECT_TRUE (next (found));
    poster.join();
}

TEST_F (Messages, tellOfSerialPorts)
{
    WindowMessage notice;
    port.unplug();
    ASSERT_TRUE (waitFor (devicesChanged, notice));

    // One change may be told more than once.
    while (nextWindowMessage (notice, 100))
    {
    }
    port.plugIn();
    EXPECT_TRUE (waitFor (devicesChanged, notice));
}

TEST_F (Messages, tellOfTheDesktop)
{
    const std::vector<Monitor> monitors = { { 0, 0, 1280, 1024, 1.0, false, "left" },
                                            { 1280, 100, 1920, 1080, 1.5, true, "right" } };
    storeDesktop (monitors, true);
    EXPECT_TRUE (isDarkTheme());

    // Positions count from the primary monitor.
    EXPECT_EQ (listMonitors(), (std::vector<Monitor>{ { -1280, -100, 1280, 1024, 1.0, false, "left" },
                                                      { 0, 0, 1920, 1080, 1.5, true, "right" } }));

    WindowMessage notice;
    EXPECT_TRUE (waitFor (displaysChanged, notice));
    ASSERT_TRUE (waitFor (settingChanged, notice));
    EXPECT_EQ (std::u16string (reinterpret_cast<const char16_t*> (notice.extra)), u"ColourScheme");

    // What stays the same is not told.
    storeDesktop (monitors, false);
    while (nextWindowMessage (notice, 1))
        EXPECT_NE (notice.message, displaysChanged);
    EXPECT_FALSE (isDarkTheme());

    storeDesktop ({ { 50, 0, 800, 600, 1.0, false, "only" } }, false);
    EXPECT_EQ (listMonitors(), (std::vector<Monitor>{ { 0, 0, 800, 600, 1.0, true, "only" } }));
}
