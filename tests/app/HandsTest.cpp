// ctest: prompt link=Xtst timeout=300 address-only
#include "app/OnTheDesktop.h"

// What the user does with mouse and keyboard in the program's window and beside it, while real peers come and
// go.
using support::clickReally;
using support::hasWindow;
using support::waitFor;

namespace
{

struct Point
{
    int x, y; // in the window, at a zoom of 100 %
};

class Hands : public support::OnTheDesktopInANetwork
{
protected:
    void click (Point point, unsigned button = 1) const
    {
        const auto area = platform::areaOfWindow (window);
        clickReally (area.x + scale * point.x, area.y + scale * point.y, button);
    }

    void clickTwice (Point first, int pause, Point second) const
    {
        click (first);
        std::this_thread::sleep_for (std::chrono::milliseconds (pause));
        click (second);
    }

    bool hasColour (Point point, uint32_t colour) const
    {
        const auto picture = look();
        const auto index =
            static_cast<size_t> (scale * point.y * platform::areaOfWindow (window).width + scale * point.x);
        return index < picture.size() && (picture[index] & 0xFFFFFF) == colour;
    }

    bool hasAlert() const { return hasColour ({ 200, 135 }, 0xFFFFD0); }

    bool isFormOpen() const { return hasColour ({ 75, 20 }, 0xA3CC4C); } // its button "Cancel"

    static void setZoom (int percent)
    {
        Tarv::BIniFile settings;
        settings.path = support::settingsPath;
        EXPECT_TRUE (settings.loadFile());
        settings.setString ("Current", "Zoom", std::to_string (percent));
        EXPECT_TRUE (settings.save());
    }

    std::vector<uint32_t> look() const { return support::lookAt (window); }

    static bool tellsOf (const std::string& text)
    {
        return later ({ "-list" }).find (text) != std::string::npos;
    }

    // Returns the picture of the window once it has stopped changing. Moves the mouse away first, so that
    // nothing is highlighted.
    std::vector<uint32_t> lookAtRest() const
    {
        support::moveMouseReally (0, 0);
        auto seen = look();
        EXPECT_TRUE (waitFor (
            [&]
            {
                std::this_thread::sleep_for (std::chrono::milliseconds (300));
                return seen == std::exchange (seen, look());
            }));
        return seen;
    }

    // Waits until parts of the window that have just appeared take clicks.
    static void rest() { std::this_thread::sleep_for (std::chrono::milliseconds (1200)); }

    // Tolerates small differences in colour, because these depend on how much is painted at once.
    static bool areAlike (const std::vector<uint32_t>& a, const std::vector<uint32_t>& b)
    {
        const auto isNear = [] (uint32_t first, uint32_t second)
        {
            for (const int shift : { 0, 8, 16 })
                if (std::abs (static_cast<int> (first >> shift & 0xFF)
                              - static_cast<int> (second >> shift & 0xFF))
                    > 2)
                    return false;
            return true;
        };
        return std::equal (a.begin(), a.end(), b.begin(), b.end(), isNear);
    }

    // Returns the width of the menu that a right click opens there, and closes the menu.
    int openMenu (Point point) const
    {
        click (point, 3);
        EXPECT_TRUE (waitFor ([] { return hasWindow ("menu"); })) << point.x << ' ' << point.y;
        const auto width = platform::areaOfWindow (support::findWindowBy ("WM_NAME", "menu")).width;
        support::pressRealKey (XK_Escape);
        EXPECT_TRUE (waitFor ([] { return ! hasWindow ("menu"); })) << point.x << ' ' << point.y;
        return width;
    }

    int scale = 1;
};

} // namespace

// Without a notification area this menu is the only way to "Exit".
TEST_F (Hands, openTheMenuByARightPressAndDoNothingElse)
{
    const support::JackServer jack; // without it there would be an alert
    const auto peer = startPeer ({ "-netAllowAll" });
    startWindowManager (false);
    ASSERT_NO_FATAL_FAILURE (start());
    ASSERT_TRUE (waitFor ([] { return tellsOf ("\"host1\""); }));
    later ({ "-virtualPorts", "3" });

    // `way` has the clicks that lead to the page. Between `top` and `bottom` it has no texts with a menu of
    // their own. The last click on the page for routes leaves the focus ring on its second list.
    struct Page
    {
        std::vector<Point> way;
        int top, bottom;
    };

    const Point settings{ 375, 27 }, ports{ 41, 85 }, router{ 231, 85 }, add{ 312, 27 }, list{ 300, 400 },
        peersRow{ 100, 147 };
    const Page pages[] = { { {}, 0, 500 },
                           { { ports }, 0, 500 },
                           { { settings }, 120, 500 },
                           { { router, add, list }, 0, 500 },
                           { { peersRow }, 180, 300 } };
    const int width = openMenu ({ 200, 27 });
    for (const auto& page : pages)
    {
        for (const auto& place : page.way)
        {
            lookAtRest();
            click (place);
        }
        const auto before = lookAtRest();
        const auto number = &page - pages;
        for (int y = page.top + 20; y < page.bottom; y += 45)
            for (const int x : { 15, 140, 370 })
                ASSERT_EQ (openMenu ({ x, y }), width) << number << ": " << x << ' ' << y;
        EXPECT_TRUE (areAlike (lookAtRest(), before)) << number;
        for (size_t i = 0; i < std::min<size_t> (page.way.size(), 2); ++i)
        {
            support::pressRealKey (XK_Escape);
            lookAtRest();
        }
    }
}

// The password box for a peer opens by itself. It gets the keyboard only when the user clicks on it.
TEST_F (Hands, goOnTypingWhenAPeerWantsAPassword)
{
    const auto peer = startPeer ({ "-netAllowAll", "-netPassword", "secret" });
    startWindowManager();
    ASSERT_NO_FATAL_FAILURE (start());
    ASSERT_TRUE (waitFor ([] { return tellsOf ("\"host1\""); }));
    support::OtherProgram other;
    ASSERT_TRUE (waitFor ([&] { return other.activate(); }));

    later ({ "-netConnect", "host1" });
    const auto* title = "Tarv Network - Enter Password";
    ASSERT_TRUE (waitFor ([&] { return hasWindow (title); }));
    std::string typed;
    for (int i = 0; i < 10; ++i, std::this_thread::sleep_for (std::chrono::milliseconds (100)))
    {
        support::pressRealKey (XK_a);
        support::pressRealKey (XK_Return);
        typed += "a\n";
    }
    EXPECT_EQ (other.takeKeys(), typed);
    ASSERT_TRUE (hasWindow (title));

    const auto box = platform::areaOfWindow (support::findWindowBy ("WM_NAME", title));
    clickReally (box.x + box.width / 2, box.y + 10);
    ASSERT_TRUE (waitFor ([&] { return ! other.hasKeyboard(); }));
    // The box gets the notice of this a little later.
    std::this_thread::sleep_for (std::chrono::milliseconds (100));
    for (const auto key : { XK_s, XK_e, XK_c, XK_r, XK_e, XK_t, XK_Return })
        support::pressRealKey (key);
    EXPECT_TRUE (waitFor ([] { return tellsOf ("\"host1\" is connected"); }));
}

// An alert pushes the list down, and the list moves up again when the alert's peer leaves. Either move can
// bring another button under the mouse. For a moment this button must ignore clicks, because the user hasn't
// aimed at it.
TEST_F (Hands, hitNothingThatHasJustComeUnderTheMouse)
{
    const support::JackServer jack;
    const auto peer = startPeer ({ "-netAllowAll" }), caller = startPeer ({ "-netName", "zoe" }, 2);
    startWindowManager();
    ASSERT_NO_FATAL_FAILURE (start());
    ASSERT_TRUE (waitFor ([] { return tellsOf ("\"host1\"") && tellsOf ("\"zoe\""); }));
    later ({ "-netConnect", "host1" });
    const auto isConnected = [] { return tellsOf ("\"host1\" is connected"); };
    ASSERT_TRUE (waitFor (isConnected));

    // The place of "Connect to IP address...". While an alert is shown, it is the place of "Disconnect" in
    // the first row.
    const Point aim{ 340, 234 };

    for (const bool waits : { false, true })
    {
        const auto clickThere = [&]
        {
            std::this_thread::sleep_for (std::chrono::milliseconds (waits ? 800 : 0));
            click (aim);
        };
        const auto area = platform::areaOfWindow (window);
        support::moveMouseReally (area.x + aim.x, area.y + aim.y);
        std::this_thread::sleep_for (std::chrono::seconds (1));
        const auto calling = startPeer ({ "-netConnect", "host0" }, 2);
        ASSERT_TRUE (waitFor ([&] { return hasAlert(); }));
        clickThere();
        std::this_thread::sleep_for (std::chrono::milliseconds (300));
        EXPECT_EQ (isConnected(), ! waits);

        std::this_thread::sleep_for (std::chrono::seconds (1));
        const auto leaving = startPeer ({ "-netDisconnect", "host0" }, 2);
        ASSERT_TRUE (waitFor ([&] { return ! hasAlert(); }));
        clickThere();
        std::this_thread::sleep_for (std::chrono::milliseconds (800));
        EXPECT_EQ (isFormOpen(), waits);
    }
}

// Users set up several devices in a row, and click again if a click seems to do nothing.
TEST_F (Hands, endNoConnectionAndAcceptNoPeerByAccident)
{
    const support::JackServer jack;
    const auto friendly = startPeer ({ "-netAllowAll" }), other = startPeer ({ "-netAllowAll" }, 2);
    const auto device = hosts->start (
        3, { "/usr/bin/python3", support::scriptPath ("rtp_midi_peer.py"), "device", "7100", "host3" });
    const auto announcer = hosts->startZeroconf (3);
    announcer->writeLine ("announce\thost3\t_apple-midi._udp.local.\t7100");
    startWindowManager();

    const Point second{ 345, 196 }, third{ 345, 248 }; // "Connect" in their rows
    const Point closeAlert{ 378, 140 }, accept{ 175, 168 };
    const auto isConnected = [] (const std::string& name)
    { return waitFor ([&] { return tellsOf ("\"" + name + "\" is connected"); }, std::chrono::seconds (5)); };
    const auto startWithFirstDevice = [&]
    {
        start();
        ASSERT_TRUE (waitFor ([] { return tellsOf ("\"host2\"") && tellsOf ("\"host3\""); }))
            << later ({ "-list" });
        later ({ "-netConnect", "host1" });
        ASSERT_TRUE (isConnected ("host1"));
        rest();
    };

    // The first connection to the third device shows a notice, which pushes all devices down.
    for (const int zoom : { 200, 100 })
    {
        SCOPED_TRACE (zoom);
        setZoom (zoom);
        scale = zoom / 100;
        ASSERT_NO_FATAL_FAILURE (startWithFirstDevice());
        clickTwice (third, 600, third);
        EXPECT_TRUE (waitFor ([&] { return hasAlert(); }));
        rest();
        EXPECT_TRUE (isConnected ("host1") && isConnected ("host3"));
        later ({ "-rtpcDisconnect", "host3", "-close" }); // otherwise it would connect again by itself
        hub->finish();
    }
    ASSERT_NO_FATAL_FAILURE (startWithFirstDevice());
    clickTwice (second, 700, second);
    rest();
    EXPECT_TRUE (isConnected ("host2"));
    later ({ "-netDisconnect", "host2" });
    rest();
    clickTwice (third, 300, second);
    EXPECT_TRUE (waitFor ([&] { return hasAlert(); }));
    EXPECT_TRUE (isConnected ("host2") && isConnected ("host3"));

    rest();
    clickTwice (closeAlert, 600, closeAlert);
    EXPECT_TRUE (waitFor ([&] { return ! hasAlert(); }));
    rest();
    EXPECT_TRUE (isConnected ("host1"));

    // Two peers want to connect. Only the one that the alert has named is accepted.
    for (const auto* name : { "host1", "host2" })
        later ({ "-netDisconnect", name });
    for (const int host : { 1, 2 })
    {
        startPeer ({ "-netConnect", "host0" }, host)->finish();
        ASSERT_TRUE (waitFor ([&] { return hasAlert(); }));
    }
    rest();
    clickTwice (accept, 700, accept);
    EXPECT_TRUE (waitFor ([&] { return hasAlert(); }));
    rest();
    EXPECT_TRUE (isConnected ("host1"));
    EXPECT_TRUE (tellsOf ("\"host2\" (10.66.0.3) wants to connect"));
}

TEST_F (Hands, restOnAButtonAndSeeWhatItIsFor)
{
    const support::JackServer jack;
    const auto peer = startPeer ({ "-netAllowAll" });
    startWindowManager();
    ASSERT_NO_FATAL_FAILURE (start());
    ASSERT_TRUE (waitFor ([] { return tellsOf ("\"host1\""); }));
    const auto area = platform::areaOfWindow (window);
    support::moveMouseReally (area.x + 345, area.y + 144); // "Connect"
    EXPECT_TRUE (waitFor ([] { return hasWindow ("tooltip"); }));
    support::moveMouseReally (area.x + 200, area.y + 400);
    EXPECT_TRUE (waitFor ([] { return ! hasWindow ("tooltip"); }));
}

// The buttons of a page work while it slides in.
TEST_F (Hands, neverWaitForAPageThatTheyOpen)
{
    const support::JackServer jack;
    startWindowManager();
    ASSERT_NO_FATAL_FAILURE (start());
    lookAtRest();
    rest();
    clickTwice ({ 231, 85 }, 550, { 312, 27 }); // "Router", "+"
    EXPECT_TRUE (waitFor ([&] { return isFormOpen(); }));
}
