// ctest: address-only
#include "gui/toolkit/stack/RootWindowController.h"

#include "gui/toolkit/stack/ToolbarSubWindowContent.h"
#include "support/GuiTest.h"

#include <random>

using support::runUntil;

namespace
{

// Counts the pages that are alive.
class Page : public ToolbarSubWindowContent
{
public:
    explicit Page (const juce::String& title) :
        ToolbarSubWindowContent (std::make_unique<SubWindowContentPanel> (title))
    {
        ++alive;
    }

    ~Page() override { --alive; }

    void subWindowSettled() override
    {
        ToolbarSubWindowContent::subWindowSettled();
        ++settled;
    }

    int settled = 0;
    inline static int alive = 0;
};

struct Window : juce::Component
{
    Window() : controller (*this)
    {
        setSize (400, 500);
        addAndMakeVisible (main);
        addToDesktop (0);
        setVisible (true);
    }

    ~Window() override { deleteAllChildren(); }

    void resized() override { main->setBounds (getLocalBounds()); }

    bool isAtRest() { return ! juce::Desktop::getInstance().getAnimator().isAnimating(); }

    bool showsMain() { return main->isVisible() && main->getAlpha() == 1.0f; }

    SolidComponent* main = new SolidComponent ("main");
    RootWindowController controller;
};

} // namespace

TEST (RootWindowController, aPageCoversTheRestAndBackUncoversIt)
{
    Window window;
    auto* page = new Page ("Settings");
    window.controller.pushSubWindow (page);
    EXPECT_FALSE (window.main->isVisible());
    ASSERT_TRUE (runUntil ([&] { return page->settled == 1; }));
    EXPECT_EQ (page->getBounds(), window.getLocalBounds());

    support::click (*page->getTopBar()->getButton (0));
    ASSERT_TRUE (runUntil ([&] { return window.isAtRest() && Page::alive == 0; }));
    EXPECT_TRUE (window.controller.isEmpty());
    EXPECT_TRUE (window.showsMain());
}
