// ctest: address-only
#include "gui/toolkit/stack/TopBarPanel.h"

#include "gui/toolkit/pictures/Spinner.h"
#include "gui/toolkit/stack/ToolbarSubWindowContent.h"
#include "support/GuiTest.h"

#include <gmock/gmock.h>

using support::runMessages;
using testing::ElementsAre;

namespace
{

struct Page : juce::Component, TopBarPanel::Listener
{
    Page()
    {
        setSize (400, 300);
        addToDesktop (0);
        setVisible (true);
    }

    void topBarHeightChanged (TopBarPanel* bar) override { heights.push_back (bar->getHeight()); }

    void topBarButtonClicked (int index, juce::Button*) override { clicks.push_back (index); }

    void topBarDeleted (TopBarPanel*) override { deleted = true; }

    std::vector<int> heights, clicks;
    bool deleted = false;
};

} // namespace

TEST (TopBarPanel, placesWhatItHas)
{
    Page page;
    auto bar = std::make_unique<TopBarPanel> ("Ports", &page);
    page.addAndMakeVisible (*bar);
    auto* title = support::find<juce::Label> (*bar, [] (auto&) { return true; });
    bar->setSize (400, 0);
    EXPECT_THAT (page.heights, ElementsAre (50));
    EXPECT_EQ (title->getBounds(), juce::Rectangle<int> (10, 0, 380, 50));

    auto* back = bar->showButton (TopBarPanel::backButton, "Back");
    bar->showButton (TopBarPanel::rightButton, "Done");
    auto* add = bar->showButton (TopBarPanel::secondRightButton, "+");
    add->setStyle ({ .ellipse = true });
    bar->showSeparatorLine();
    bar->setBusy (true);
    runMessages();
    EXPECT_EQ (back->getPosition(), juce::Point<int> (10, 10));
    EXPECT_EQ (add->getWidth(), 30);
    EXPECT_THAT (support::faultsOfLayout (*bar), testing::IsEmpty());
    auto* spinner = support::find<Spinner> (*bar, [] (auto& found) { return found.isVisible(); });
    ASSERT_NE (spinner, nullptr);
    EXPECT_LE (spinner->getRight(), add->getX());
    EXPECT_LE (title->getRight(), spinner->getX());
    EXPECT_EQ (title->getX() + title->getRight(), 400); // still in the middle

    bar->setAccessory (std::make_unique<SolidComponent> ("alerts"));
    bar->getAccessory()->setSize (10, 24);
    runMessages();
    EXPECT_EQ (bar->getAccessory()->getBounds(), juce::Rectangle<int> (0, 50, 400, 24));
    bar->setAccessory (nullptr);
    bar->setBusy (false);
    runMessages();
    EXPECT_FALSE (spinner->isVisible());
    EXPECT_THAT (page.heights, ElementsAre (50, 52, 76, 52));

    support::click (*back);
    support::click (*add);
    EXPECT_THAT (page.clicks, ElementsAre (0, 2));
    bar = nullptr;
    EXPECT_TRUE (page.deleted);
}

TEST (TopBarPanel, aLongTitleLeavesTheButtonsAlone)
{
    Page page;
    TopBarPanel bar ("Ports", &page);
    page.addAndMakeVisible (bar);
    bar.setSize (400, 0);
    auto* done = bar.showButton (TopBarPanel::rightButton, "Done");
    bar.setTitle (juce::String::repeatedString ("A long title ", 9));
    runMessages();
    auto* title = support::find<juce::Label> (bar, [] (auto&) { return true; });
    EXPECT_EQ (title->getX(), 10);
    EXPECT_EQ (title->getRight(), done->getX());

    // A short title fits beside the buttons, but not in the middle.
    bar.showButton (TopBarPanel::secondRightButton, "Disconnect");
    bar.setTitle ("Stage left");
    runMessages();
    EXPECT_LT (title->getX(), 400 - title->getRight());
    EXPECT_GE (title->getWidth(), getLabelTextWidth (*title));
}

TEST (ToolbarSubWindowContent, placesItsContent)
{
    ToolbarSubWindowContent page (std::make_unique<SolidComponent> ("Content"));
    page.setSize (500, 300);
    runMessages();
    EXPECT_EQ (page.getName(), "Content");
    EXPECT_EQ (page.getContent()->getBounds(), juce::Rectangle<int> (0, 54, 500, 246));

    page.setContentInsets ({ 0, 6, 10, 4 });
    runMessages();
    EXPECT_EQ (page.getContent()->getBounds(), juce::Rectangle<int> (6, 54, 490, 236));
    page.setMaximumContentWidth (400);
    runMessages();
    EXPECT_EQ (page.getContent()->getBounds(), juce::Rectangle<int> (51, 54, 400, 236));
    page.setMaximumContentWidth (600);
    runMessages();
    EXPECT_EQ (page.getContent()->getWidth(), 490);
}
