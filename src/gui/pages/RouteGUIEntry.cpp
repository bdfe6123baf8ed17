/*
 * Shows one route as a row with a tick box, a source side, an arrow, a target side and a details
 * button. refresh() turns the RouteFacts into a RouteRowState, from which texts, dimming, arrow
 * and background are then set. layoutContent() works out the height from the longer name. Clicks
 * go the other way: they act on the route or open its editor, while `facts` and `state` stay as
 * they are until the next refresh().
 */
#include "gui/pages/RouteGUIEntry.h"

#include "foundation/BStringList.h"
#include "foundation/juce/JuceText.h"
#include "gui/pages/MIDIRouterPanel.h"
#include "gui/pages/RowTexts.h"
#include "gui/toolkit/look/TarvLookAndFeel.h"

#include <algorithm>

static constexpr int prefixWidth = 36;
static constexpr int arrowWidth = 30;

// `facts` and `state` are filled before the body runs because refresh() at the end compares the
// new route with `facts`.
RouteGUIEntry::RouteGUIEntry (MIDIRouterPanel& ownerPage, const RouteFacts& shownRoute) :
    EditableRow (ownerPage),
    page (ownerPage),
    facts (shownRoute),
    state (shownRoute)
{
    tickBox.setSize (24, leastTextHeight); // centres the tick in its focus ring
    tickBox.addListener (this);
    detailsButton.setImages ("details_icon_light.svg");
    detailsButton.setInsets ({ 7, 5, 7, 5 });
    detailsButton.setImageHeight (16);
    detailsButton.addListener (this);
    line.setMargins ({ 5, 0, 4, 3 });
    for (auto* side : { &from, &to })
    {
        side->prefix.setJustificationType (juce::Justification::centredRight);
        side->prefix.setFont (side->name.getFont()); // the same font, so that both are on one line
        addAndMakeVisible (side->prefix);
        addAndMakeVisible (side->name);
    }
    addAndMakeVisible (arrow);
    addAndMakeVisible (line);
    // Both buttons start hidden. layoutContent() shows them depending on the edit mode.
    addChildComponent (tickBox);
    addChildComponent (detailsButton);
    refresh (shownRoute);
}

void RouteGUIEntry::refresh (const RouteFacts& route)
{
    const bool wasBlocked = facts.isBlocked;
    // The old values must be read before `facts` and the labels are overwritten. The comparison at
    // the end uses them to decide whether a new layout is needed.
    const auto shownTexts = from.name.getText() + to.name.getText();
    facts = route;
    state = RouteRowState (route);
    // Without a notification, since otherwise buttonClicked() would write the flag back to the
    // route that is just being shown.
    tickBox.setToggleState (state.isEnabled, juce::dontSendNotification);
    show (from, state.from);
    show (to, state.to);
    arrow.setImageName (state.hasFeedback ? "router_feedback_light.svg" : "router_arrow_light.svg");
    arrow.setOpacity (state.arrowOpacity);
    resetBackgroundColour();
    if (wasBlocked != facts.isBlocked || shownTexts != from.name.getText() + to.name.getText())
        updateLayout();
}

void RouteGUIEntry::show (Side& side, const RouteRowState::Side& newState)
{
    side.prefix.setText (newState.prefix, juce::dontSendNotification);
    side.name.setText (Tarv::toJuce (newState.name), false);
    // Side::isDimmed starts as false, which matches the usual colour of new labels, so a side that
    // isn't dimmed needs no colour change at first.
    if (side.isDimmed == newState.isDimmed)
        return;
    side.isDimmed = newState.isDimmed;
    dimTexts (side);
}

void RouteGUIEntry::dimTexts (Side& side)
{
    setDimmed (side.prefix, side.isDimmed, 0.4f);
    setDimmed (side.name, side.isDimmed, 0.4f);
}

// A dimmed colour is a fixed value computed from the look that was active then. It must be
// computed anew when the look changes, as must the background of a row with a problem.
void RouteGUIEntry::lookAndFeelChanged()
{
    dimTexts (from);
    dimTexts (to);
    resetBackgroundColour();
}

bool RouteGUIEntry::isBefore (const RouteGUIEntry& a, const RouteGUIEntry& b)
{
    // Sorts by the first name and, if it is equal, by the second: "Keys" to "Synth" comes before
    // "keys" to "Zither". The shown names are compared, so a side without a valid port sorts as
    // "(none)".
    const int order = Tarv::BStringList::compareIgnoreCase (a.state.from.name, b.state.from.name);
    return order != 0 ? order < 0
                      : Tarv::BStringList::compareIgnoreCase (a.state.to.name, b.state.to.name) < 0;
}

juce::Colour RouteGUIEntry::highlightColour()
{
    return state.hasProblem ? juce::Colour (TarvLookAndFeel::isDarkLook() ? 0xff505050 : 0xffe0e0e0)
                            : TarvLookAndFeel::getWindowBackground();
}

void RouteGUIEntry::resetBackgroundColour()
{
    if (! state.hasProblem)
    {
        EditableRow::resetBackgroundColour();
        return;
    }
    setColour (TarvLookAndFeel::backgroundColourId, highlightColour());
    repaint();
}

//==============================================================================
void RouteGUIEntry::place (Side& side, int x, int width, int height)
{
    side.prefix.setBounds (x, 0, prefixWidth, height);
    side.name.setBounds (x + prefixWidth, 0, width, height);
}

void RouteGUIEntry::layoutContent()
{
    if (getWidth() < 1)
        return;
    // Positions are computed for a width of at least 200, while setSize() below keeps the real
    // width. In a narrower list the right end of the row is cut off.
    const int width = std::max (getWidth(), 200);
    const bool canChange = canBeDeleted();
    tickBox.setVisible (! editMode);
    deleteMark.setVisible (editMode && canChange);
    detailsButton.setVisible (! editMode && canChange);

    int left = 0, right = width - 3;
    if (editMode)
        right -= deleteMark.getWidth();
    else
    {
        left = tickBox.getWidth();
        right -= detailsButton.getWidth();
    }
    tickBox.setTopLeftPosition (0, 0);
    deleteMark.setTopLeftPosition (width - 3 - deleteMark.getWidth(), 0);
    detailsButton.setTopLeftPosition (width - 3 - detailsButton.getWidth(), 0);

    // With left = 24 and right = 371, nameWidth is (371 - 24 - 72 - 30) / 2 = 122, arrowX is 182
    // and secondWidth is 123. The second name gets the odd pixel, so the row ends exactly at
    // `right`.
    const int nameWidth = (right - left - 2 * prefixWidth - arrowWidth) / 2;
    const int arrowX = left + prefixWidth + nameWidth;
    const int secondWidth = right - arrowX - arrowWidth - prefixWidth;
    // heightAtWidth() also fits the font to the width, so it must get the same widths as place()
    // below. The higher side sets the height of both.
    const int height = std::max (heightAtWidth (from.name, nameWidth), heightAtWidth (to.name, secondWidth));
    place (from, left, nameWidth, height);
    arrow.setBounds (arrowX, 0, arrowWidth, height);
    place (to, arrow.getRight(), secondWidth, height);
    // The height is known only now, so the buttons are centred in a second step that keeps their
    // x.
    for (auto* button : std::initializer_list<juce::Component*>{ &tickBox, &deleteMark, &detailsButton })
        button->setTopLeftPosition (button->getX(), (height - button->getHeight()) / 2);
    line.setBounds (0, height, width, 10);
    setSize (getWidth(), line.getBottom());
}

void RouteGUIEntry::buttonClicked (juce::Button* button)
{
    // The flag has the opposite sense of the tick: a ticked box passes false for `disabled`.
    if (button == &tickBox)
        facts.route->setFlag (Tr::MIDIRoute::disabled, ! tickBox.getToggleState());
    else if (button == &detailsButton)
        page.openRouteEditor (facts.route);
}
