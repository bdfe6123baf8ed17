// ctest: address-only link=gui_test_support
#include "platform/painting_pace.h"

#include "support/GuiTest.h"

TEST (PaintingPace, letsAStillWindowRestAndPaintsItsNextChangeAtOnce)
{
    struct Window : juce::Component
    {
        void paint (juce::Graphics&) override { isPaintedBetweenLooks |= isChanged; }

        // Called just before JUCE would paint.
        void looked()
        {
            const auto now = juce::Time::getMillisecondCounter();
            isResting = now - lastLook > 150;
            lastLook = now;
            isChanged = false;
        }

        juce::uint32 lastLook = juce::Time::getMillisecondCounter();
        bool isResting = false, isChanged = false, isPaintedBetweenLooks = false;
    } window;

    window.setBounds (100, 100, 200, 200);
    window.addToDesktop (0);
    window.setVisible (true);
    const juce::VBlankAttachment looks (&window, [&] { window.looked(); });
    const platform::PaintingPace pace (window);

    EXPECT_TRUE (support::runUntil (
        [&]
        {
            if (std::exchange (window.isResting, false))
            {
                window.isChanged = true;
                window.repaint();
            }
            return window.isPaintedBetweenLooks;
        }));
}
