// ctest: address-only
#include "gui/toolkit/boxes/BoxesOnScreen.h"
#include "gui/toolkit/boxes/DialogBoxW.h"
#include "gui/toolkit/look/DesktopWindows.h"
#include "gui/toolkit/look/TarvLookAndFeel.h"
#include "gui/toolkit/window/SmallContent.h"
#include "platform/linux/juce/x_desktop.h"
#include "support/GuiTest.h"

#include <gmock/gmock.h>

using support::runUntil;
using support::SmallWindow;
using support::willStartHidden;

namespace
{

// These tests run under a window manager, which puts frames around windows and moves them when they appear.
class MainWindowInAFrame : public testing::Test
{
protected:
    static void SetUpTestSuite() { manager = std::make_unique<support::WindowManager>(); }

    static void TearDownTestSuite() { manager.reset(); }

    // Expects the window on screen at `place`, and still there after the window manager has finished.
    static void expectPlace (SmallWindow& window, juce::Rectangle<int> place, const char* when)
    {
        const auto isThere = [&]
        { return support::isOnScreen (window) && support::boundsOnScreen (window) == place; };
        EXPECT_TRUE (runUntil (isThere)) << when << ": " << support::boundsOnScreen (window).toString();
        juce::MessageManager::getInstance()->runDispatchLoopUntil (600);
        EXPECT_TRUE (isThere()) << when << ": " << support::boundsOnScreen (window).toString();
        EXPECT_EQ (window.getBounds(), place) << when;
    }

    static void storePlace (juce::Rectangle<int> place)
    {
        auto& settings = support::windowSettings();
        settings.setInt ("MainLeft", place.getX());
        settings.setInt ("MainTop", place.getY());
        settings.setInt ("MainWidth", place.getWidth());
        settings.setInt ("MainHeight", place.getHeight());
    }

    static juce::Rectangle<int> storedPlace()
    {
        auto& settings = support::windowSettings();
        return { settings.getInt ("MainLeft", 0), settings.getInt ("MainTop", 0),
                 settings.getInt ("MainWidth", 0), settings.getInt ("MainHeight", 0) };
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
        window.startUp();
        if (start == 0)
        {
            // The user moves the window to `place`.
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

    EXPECT_EQ (storedPlace(), place);
}

// As at login, when the desktop is still starting.
TEST_F (MainWindowInAFrame, keepsItsPlaceIfTheWindowManagerIsSlow)
{
    const juce::Rectangle<int> place (321, 234, 456, 345);
    storePlace (place);
    manager->freeze();
    SmallWindow window (calls);
    window.startUp();
    juce::MessageManager::getInstance()->runDispatchLoopUntil (600);
    manager->goOn();
    expectPlace (window, place, "started");
    EXPECT_EQ (storedPlace(), place);
}

// The settings come from a larger monitor.
TEST_F (MainWindowInAFrame, hasItsTitleBarOnTheScreen)
{
    storePlace ({ 100, 0, 3000, 2000 });
    SmallWindow window (calls);
    window.startUp();
    const auto isWithinReach = [&]
    {
        const auto place = support::boundsOnScreen (window);
        const auto area = juce::Desktop::getInstance().getDisplays().getPrimaryDisplay()->userArea;
        return support::isOnScreen (window) && place.getY() > area.getY() + 10
               && place.getWidth() <= area.getWidth() && place.getHeight() < area.getHeight();
    };
    // The window manager moves the window, too.
    juce::MessageManager::getInstance()->runDispatchLoopUntil (600);
    EXPECT_TRUE (runUntil (isWithinReach)) << support::boundsOnScreen (window).toString();
    juce::MessageManager::getInstance()->runDispatchLoopUntil (600);
    EXPECT_TRUE (isWithinReach()) << support::boundsOnScreen (window).toString();
    for (const auto* key : { "MainLeft", "MainTop", "MainWidth", "MainHeight" })
        support::windowSettings().remove (key);
}

TEST_F (MainWindowInAFrame, showsItsWholeContentAtEachZoom)
{
    SmallWindow window (calls);
    window.startUp();
    expectPlace (window, window.getBounds(), "new");
    window.setBounds (20, 40, 400, 300);
    window.setSmallestSize (300, 200);
    auto& sign = window.getContent().child;
    sign.setBounds (300, 260, 100, 40);
    sign.setText ("Corner", juce::dontSendNotification);

    for (const bool dark : { false, true })
    {
        support::chooseLook (dark);
        for (const int percent : { 125, 200, 150, 100 })
        {
            setZoom (percent);
            EXPECT_EQ (window.getWidth(), 400);
            EXPECT_EQ (window.getHeight(), 300);
            const auto isGrown = [&]
            {
                const auto pixels = support::boundsOnScreen (window);
                return pixels.getWidth() == 4 * percent && pixels.getHeight() == 3 * percent;
            };
            ASSERT_TRUE (runUntil (isGrown)) << support::boundsOnScreen (window).toString();

            // The window manager knows the smallest size that the user can give the window. That size
            // includes the frame.
            const auto isLimited = [&]
            {
                constexpr size_t smallestWidth = 5, smallestHeight = 6;
                const auto hints = platform::Desktop().property (windowIdOf (window), "WM_NORMAL_HINTS");
                const auto isNear = [&] (size_t place, int pixels)
                { return hints.size() > place && std::abs (static_cast<int> (hints[place]) - pixels) < 40; };
                return isNear (smallestWidth, 3 * percent) && isNear (smallestHeight, 2 * percent);
            };
            EXPECT_TRUE (runUntil (isLimited)) << percent;

            const auto picture = support::pictureOnScreen (window);
            EXPECT_EQ (picture.getPixelAt (5, 5), TarvLookAndFeel::getWindowBackground()) << percent;
            EXPECT_EQ (picture.getPixelAt (4 * percent - 3, 3 * percent - 3), juce::Colours::orange)
                << percent;
            support::keepPicture (support::pictureOfScreen(),
                                  (dark ? "dark/window-" : "light/window-") + std::to_string (percent));
        }
    }
}

TEST_F (MainWindowInAFrame, standsBehindItsBoxes)
{
    support::chooseLook (false);
    SmallWindow window (calls);
    window.startUp();
    expectPlace (window, window.getBounds(), "new");

    DialogBoxW::confirmWithCallback ("Remove the device?", "", nullptr);
    ASSERT_TRUE (support::waitForBox());
    auto& box = *support::frontBox();
    EXPECT_TRUE (runUntil ([&] { return support::isOnScreen (box); }));
    EXPECT_EQ (box.getScreenBounds().getCentre(), window.getScreenBounds().getCentre());

    // A click on the window behind the box doesn't bring that window to the front.
    support::click (window.getContent());
    const auto seen = support::pictureOnScreen (box);
    EXPECT_TRUE (support::hasInk (seen, seen.getBounds().reduced (40)));
    support::keepPicture (support::pictureOfScreen(), "light/box-over-window");
    EXPECT_EQ (seen.getPixelAt (42, 52), support::pictureOf (box).getPixelAt (42, 52));
    support::pressButton ("no");
    EXPECT_TRUE (support::waitForNoBox());
}
