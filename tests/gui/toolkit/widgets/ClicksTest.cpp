#include "gui/toolkit/widgets/Clicks.h"

#include "gui/toolkit/panels/SolidComponent.h"
#include "gui/toolkit/widgets/MultilineLabel.h"
#include "gui/toolkit/widgets/TarvButton.h"
#include "support/GuiTest.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace
{

struct Row : SolidComponent
{
    explicit Row (std::function<void()> function) : clicks (*this, std::move (function))
    {
        text.setText ("A text in the row", false);
        text.setBounds (0, 0, 100, 30);
        button.setBounds (150, 0, 50, 30);
        addAndMakeVisible (text);
        addAndMakeVisible (button);
    }

    void paintOverChildren (juce::Graphics& g) override { clicks.paintRing (g); }

    MultilineLabel text;
    TarvButton button{ "Inner" };
    Clicks clicks;
};

class ClicksInAWindow : public testing::Test
{
protected:
    ClicksInAWindow()
    {
        row.button.onClick = [this] { clicked.push_back ("inner"); };
        for (auto* button : { &first, &second })
        {
            button->onClick = [this, button] { clicked.push_back (button->getButtonText().toStdString()); };
            window.addAndMakeVisible (button);
        }
        first.setBounds (10, 10, 100, 30);
        second.setBounds (10, 50, 100, 30);
        window.addAndMakeVisible (row);
        row.setBounds (10, 100, 200, 30);
        window.setBounds (50, 50, 300, 200);
        window.addAndMakeVisible (other);
        other.setBounds (10, 150, 100, 30);
        window.addToDesktop (0);
        window.setVisible (true);
        // PressClock compares the clocks of the computer and the display by the press that was handled
        // soonest. Several presses are sent, because each of them may be late on a busy computer.
        for (int i = 0; i < 5; ++i)
        {
            start = juce::Time::currentTimeMillis();
            clickAt (other, 0);
        }
        window.setVisible (false);
        start = juce::Time::currentTimeMillis();
        window.setVisible (true);
        support::runMessages();
    }

    // Clicks on `part`. `time` is when that happens by the clock of the display, in ms after `start`. The
    // click is never sent before that time, unless `hasOwnClock` is set.
    void clickAt (juce::Component& part, int time, int x = 20,
                  juce::ModifierKeys buttons = juce::ModifierKeys::leftButtonModifier, int dragged = 0)
    {
        if (! hasOwnClock)
            support::runUntil ([&] { return juce::Time::currentTimeMillis() >= start + time; });
        const auto report = [&] (int place, juce::ModifierKeys pressed)
        {
            const auto point =
                window.getLocalPoint (&part, juce::Point<float> (static_cast<float> (place), 15));
            juce::ModifierKeys::currentModifiers = pressed;
            window.getPeer()->handleMouseEvent (juce::MouseInputSource::InputSourceType::mouse, point,
                                                pressed, juce::MouseInputSource::defaultPressure,
                                                juce::MouseInputSource::defaultOrientation, start + time);
        };
        report (x, {});
        report (x, buttons);
        if (dragged != 0)
            report (x + dragged, buttons);
        report (x + dragged, {});
        support::runMessages();
    }

    std::vector<std::string> takeClicked() { return std::exchange (clicked, {}); }

    juce::int64 start = 0;
    bool hasOwnClock = false;
    juce::Component window;
    std::vector<std::string> clicked;
    TarvButton first{ "First" }, second{ "Second" }, other{ "Other" };
    Row row{ [this] { clicked.push_back ("row"); } };
};

} // namespace

// JUCE scrolls a page of properties itself: by the wheel while the mouse is over a title, and for a while
// after a quick swipe.
TEST_F (ClicksInAWindow, countAtOnceAfterAPageWasScrolled)
{
    struct Property : juce::PropertyComponent
    {
        Property() : juce::PropertyComponent ("Property", 100) { addAndMakeVisible (button); }

        void resized() override { button.setBounds (0, 0, 100, 30); }

        void refresh() override {}

        TarvButton button{ "Property" };
    };

    juce::Array<juce::PropertyComponent*> properties;
    for (int i = 0; i < 9; ++i)
        properties.add (new Property);
    auto& button = static_cast<Property*> (properties[2])->button;
    int clicks = 0;
    button.onClick = [&] { ++clicks; };
    juce::PropertyPanel panel;
    panel.addProperties (properties);
    window.addAndMakeVisible (panel);
    panel.setBounds (window.getLocalBounds());
    start = juce::Time::currentTimeMillis();
    clickAt (other, 700); // the page has been visible for a while

    panel.getViewport().setViewPosition (0, 150);
    start = juce::Time::currentTimeMillis();
    clickAt (button, 100);
    EXPECT_EQ (clicks, 1);

    // But the user can't have meant a button that has just taken the place of another one.
    properties[1]->setPreferredHeight (140);
    panel.refreshAll();
    panel.setSize (panel.getWidth() - 1, panel.getHeight());
    start = juce::Time::currentTimeMillis();
    clickAt (button, 100);
    EXPECT_EQ (clicks, 1);

    // The same goes for a page that makes room for a new notice.
    clickAt (other, 700);
    panel.setBounds (panel.getBounds().withTrimmedTop (20));
    start = juce::Time::currentTimeMillis();
    clickAt (button, 100);
    EXPECT_EQ (clicks, 1);
}

TEST_F (ClicksInAWindow, areForWhatHasStoodForAMoment)
{
    clickAt (first, 100); // The window has just appeared.
    clickAt (row, 400);
    EXPECT_THAT (takeClicked(), IsEmpty());

    // An alert pushes everything down after the user has aimed.
    first.setTopLeftPosition (10, 60);
    second.setTopLeftPosition (10, 10);
    start = juce::Time::currentTimeMillis();
    clickAt (second, 100);
    EXPECT_THAT (takeClicked(), IsEmpty());
    clickAt (second, 700);
    clickAt (row, 900);
    EXPECT_THAT (takeClicked(), ElementsAre ("Second", "row"));

    // Another button takes the place of this one, and the user presses again.
    clickAt (second, 1600);
    first.setTopLeftPosition (10, 10);
    second.setTopLeftPosition (10, 60);
    start = juce::Time::currentTimeMillis();
    clickAt (first, 700);
    EXPECT_THAT (takeClicked(), ElementsAre ("Second"));
    clickAt (first, 1100);
    EXPECT_THAT (takeClicked(), ElementsAre ("First"));

    // The user's own click has just opened something, and the button moves because of that.
    Clicks::userMoves (60000);
    second.setTopLeftPosition (120, 10);
    start = juce::Time::currentTimeMillis();
    clickAt (second, 1000);
    EXPECT_THAT (takeClicked(), ElementsAre ("Second"));
}

TEST_F (ClicksInAWindow, areThoseOfTheLeftButtonWithoutADrag)
{
    struct
    {
        juce::Component& part;
        int x;
        int buttons, dragged;
        const char* clicked;
    } const cases[] = {
        { row, 120, juce::ModifierKeys::leftButtonModifier, 0, "row" },
        { row.text, 20, juce::ModifierKeys::leftButtonModifier, 0, "row" },
        { row.button, 20, juce::ModifierKeys::leftButtonModifier, 0, "inner" },
        { row, 120, juce::ModifierKeys::rightButtonModifier, 0, "" },
        { row, 120, juce::ModifierKeys::middleButtonModifier, 0, "" },
        { row, 110, juce::ModifierKeys::leftButtonModifier, 14, "row" }, // a finger or a trembling hand
        { row, 110, juce::ModifierKeys::leftButtonModifier, 20, "" },
        { first, 20, juce::ModifierKeys::rightButtonModifier, 0, "" },
        { first, 20, juce::ModifierKeys::leftButtonModifier, 300, "" },
    };

    hasOwnClock = true;
    int time = 30000;
    for (const auto& c : cases)
    {
        clickAt (c.part, time += 1000, c.x, c.buttons, c.dragged);
        const auto names = takeClicked();
        EXPECT_EQ (names.empty() ? "" : names[0], c.clicked) << &c - cases;
        EXPECT_LE (names.size(), 1u);
    }

    // A double click counts once. Its second press doesn't count for a part that has replaced the first one.
    clickAt (row, time += 1000, 120);
    clickAt (row, time += 100, 120);
    clickAt (first, time += 1000);
    second.setBounds (first.getBounds());
    second.toFront (false);
    clickAt (second, time += 100);
    EXPECT_THAT (takeClicked(), ElementsAre ("row", "First"));

    row.clicks.setActive (false);
    clickAt (row, time += 1000, 120);
    EXPECT_THAT (takeClicked(), IsEmpty());
}
