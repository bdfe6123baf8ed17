#include "gui/pages/RouteGUIEntry.h"

#include "foundation/BStringList.h"
#include "foundation/JuceText.h"
#include "gui/pages/MIDIRouterPanel.h"
#include "gui/pages/RowTexts.h"
#include "gui/toolkit/look/TarvLookAndFeel.h"

#include <algorithm>

static constexpr int textHeight = 30;
static constexpr int prefixWidth = 40;
static constexpr int arrowWidth = 30;

RouteGUIEntry::RouteGUIEntry (MIDIRouterPanel& ownerPage, const RouteFacts& shownRoute) :
    EditableRow (ownerPage),
    page (ownerPage),
    facts (shownRoute),
    state (shownRoute)
{
    tickBox.setSize (30, textHeight);
    tickBox.changeWidthToFitText();
    tickBox.addListener (this);
    detailsButton.setImages ("details_icon_light.svg");
    detailsButton.setInsets ({ 7, 5, 7, 5 });
    detailsButton.setImageHeight (16);
    detailsButton.addListener (this);
    line.setMargins ({ 5, 0, 4, 3 });
    for (auto* side : { &from, &to })
    {
        side->prefix.setJustificationType (juce::Justification::centredRight);
        addAndMakeVisible (side->prefix);
        addAndMakeVisible (side->name);
    }
    addAndMakeVisible (arrow);
    addAndMakeVisible (line);
    addChildComponent (tickBox);
    addChildComponent (detailsButton);
    refresh (shownRoute);
}

void RouteGUIEntry::refresh (const RouteFacts& route)
{
    const bool wasBlocked = facts.isBlocked;
    facts = route;
    state = RouteRowState (route);
    tickBox.setToggleState (state.isEnabled, juce::dontSendNotification);
    show (from, state.from);
    show (to, state.to);
    arrow.setImageName (state.hasFeedback ? "router_feedback_light.svg" : "router_arrow_light.svg");
    arrow.setOpacity (state.arrowOpacity);
    resetBackgroundColour();
    if (wasBlocked != facts.isBlocked)
        updateLayout();
}

void RouteGUIEntry::show (Side& side, const RouteRowState::Side& newState)
{
    side.prefix.setText (newState.prefix, juce::dontSendNotification);
    const auto text = Tarv::toJuce (newState.name);
    if (side.name.getText() != text)
    {
        side.name.setText (text, false);
        requestLayout(); // A text of two lines stands higher.
    }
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

void RouteGUIEntry::lookAndFeelChanged()
{
    dimTexts (from);
    dimTexts (to);
    resetBackgroundColour();
}

bool RouteGUIEntry::isBefore (const RouteGUIEntry& a, const RouteGUIEntry& b)
{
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
void RouteGUIEntry::place (Side& side, int x, int width)
{
    side.prefix.setBounds (x, 0, prefixWidth, textHeight);
    side.name.setBounds (x + prefixWidth, 0, width, textHeight);
}

void RouteGUIEntry::layoutContent()
{
    if (getWidth() < 1)
        return;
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

    const int nameWidth = (right - left - 2 * prefixWidth - arrowWidth) / 2;
    place (from, left, nameWidth);
    arrow.setBounds (left + prefixWidth + nameWidth, 0, arrowWidth, textHeight);
    place (to, arrow.getRight(), right - arrow.getRight() - prefixWidth);
    line.setBounds (0, 30, width, 10);
    setSize (getWidth(), 40);
}

void RouteGUIEntry::buttonClicked (juce::Button* button)
{
    if (button == &tickBox)
        facts.route->setFlag (Tr::MIDIRoute::disabled, ! tickBox.getToggleState());
    else if (button == &detailsButton)
        page.openRouteEditor (facts.route);
}
