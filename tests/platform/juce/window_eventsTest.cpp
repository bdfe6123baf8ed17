// ctest: address-only link=gui_test_support link=Xtst
#include "platform/window_events.h"

#include "support/GuiTest.h"

// After JUCE, because it defines some of JUCE's names as macros.
#include <X11/extensions/XTest.h>

TEST (WindowEvents, tellOfTheBackButton)
{
    struct Clicked : juce::Component
    {
        void mouseDown (const juce::MouseEvent&) override { ++clicks; }

        void paint (juce::Graphics& g) override
        {
            g.fillCheckerBoard (getLocalBounds().toFloat(), 9, 9, juce::Colours::white, juce::Colours::grey);
        }

        int clicks = 0;
    } window;

    window.setBounds (100, 100, 200, 200);
    window.addToDesktop (0);
    window.setVisible (true);
    support::pictureOnScreen (window); // waits until the window is visible

    int pressed = 0;
    using Event = platform::WindowEvents::Event;
    const platform::WindowEvents events (reinterpret_cast<unsigned long> (window.getWindowHandle()),
                                         [&] (Event event) { pressed += event == Event::backButton; });
    support::runMessages();

    auto* display = XOpenDisplay (nullptr);
    const auto click = [&] (int x, unsigned number)
    {
        XTestFakeMotionEvent (display, 0, x, 150, 0);
        XTestFakeButtonEvent (display, number, True, 0);
        XTestFakeButtonEvent (display, number, False, 0);
        XSync (display, False);
    };
    click (600, 8); // outside
    click (150, 8);
    click (150, 1);
    EXPECT_TRUE (support::runUntil ([&] { return window.clicks > 0; }));
    EXPECT_TRUE (support::runUntil ([&] { return pressed > 0; }));
    EXPECT_EQ (pressed, 1);
    EXPECT_EQ (window.clicks, 1);
    XCloseDisplay (display);
}

TEST (WindowEvents, tellWhenAnotherWindowUncoversThisOne)
{
    // The windows are opaque, because the X server would keep what lies behind a transparent one.
    struct Opaque : juce::Component
    {
        Opaque() { setOpaque (true); }

        void paint (juce::Graphics& g) override { g.fillAll (juce::Colours::grey); }
    } window, cover;

    for (auto* component : { &window, &cover })
    {
        component->setBounds (100, 100, 200, 200);
        component->addToDesktop (0);
        component->setVisible (true);
        EXPECT_TRUE (support::runUntil ([&] { return support::isOnScreen (*component); }));
    }

    bool isUncovered = false;
    using Event = platform::WindowEvents::Event;
    const platform::WindowEvents events (reinterpret_cast<unsigned long> (window.getWindowHandle()),
                                         [&] (Event event) { isUncovered |= event == Event::uncovered; });
    support::runMessages();
    EXPECT_FALSE (isUncovered);
    cover.removeFromDesktop();
    EXPECT_TRUE (support::runUntil ([&] { return isUncovered; }));
}
