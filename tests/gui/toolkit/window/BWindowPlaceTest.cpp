// ctest: address-only
#include "gui/toolkit/window/SmallContent.h"
#include "support/GuiTest.h"

#include <gmock/gmock.h>

using support::runUntil;
using support::SmallWindow;
using support::willStartHidden;

namespace
{

// With a window manager, which puts frames around windows and moves them when they appear.
class MainWindowInAFrame : public testing::Test
{
protected:
    static void SetUpTestSuite() { manager = std::make_unique<support::WindowManager>(); }

    static void TearDownTestSuite() { manager.reset(); }

    // On screen at its place, and still there when all has calmed down.
    static void expectPlace (SmallWindow& window, juce::Rectangle<int> place, const char* when)
    {
        const auto isThere = [&]
        { return support::isOnScreen (window) && support::boundsOnScreen (window) == place; };
        EXPECT_TRUE (runUntil (isThere)) << when << ": " << support::boundsOnScreen (window).toString();
        juce::MessageManager::getInstance()->runDispatchLoopUntil (600);
        EXPECT_TRUE (isThere()) << when << ": " << support::boundsOnScreen (window).toString();
        EXPECT_EQ (window.getBounds(), place) << when;
    }

    inline static std::unique_ptr<support::WindowManager> manager;
    std::vector<std::string> calls;
};

} // namespace

TEST_F (MainWindowInAFrame, keepsItsPlaceThroughFiveStarts)
{
    const juce::Rectangle<int> place (321, 234, 456, 345);
    for (int start = 0; start < 5; ++start)
    {
        SmallWindow window (calls);
        window.startUp ({});
        if (start == 0)
        {
            // The user puts it there.
            expectPlace (window, window.getBounds(), "new");
            window.setBounds (place);
            support::runMessages();
        }
        expectPlace (window, place, "started");
        EXPECT_FALSE (willStartHidden());
        if (start % 4 != 0)
            continue;

        window.getPeer()->handleUserClosingWindow();
        ASSERT_TRUE (runUntil ([&] { return ! support::isOnScreen (window); }));
        EXPECT_TRUE (window.isVisible());
        EXPECT_TRUE (willStartHidden());
        window.setShown (true);
        expectPlace (window, place, "minimised and back");

        window.setShown (false);
        ASSERT_TRUE (runUntil ([&] { return ! support::hasFrame (window); }));
        window.setShown (true);
        expectPlace (window, place, "hidden and back");
        EXPECT_FALSE (willStartHidden());
    }

    auto& settings = support::windowSettings();
    EXPECT_EQ (juce::Rectangle<int> (settings.getInt ("MainLeft", 0), settings.getInt ("MainTop", 0),
                                     settings.getInt ("MainWidth", 0), settings.getInt ("MainHeight", 0)),
               place);
}
