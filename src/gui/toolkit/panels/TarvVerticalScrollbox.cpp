#include "gui/toolkit/panels/TarvVerticalScrollbox.h"

#include "gui/toolkit/look/TarvLookAndFeel.h"
#include "gui/toolkit/widgets/Clicks.h"

#include <algorithm>

TarvVerticalScrollbox::TarvVerticalScrollbox (std::unique_ptr<juce::Component> content)
{
    TarvLookAndFeel::ensureInstalled();
    setScrollBarsShown (true, false);
    setScrollOnDragMode (ScrollOnDragMode::all);
    setViewedComponent (content.release(), true);
}

void TarvVerticalScrollbox::resized()
{
    if (auto* content = getViewedComponent())
        content->setBounds (0, content->getY(), std::max (0, getWidth() - getScrollBarThickness()),
                            content->getHeight());
    juce::Viewport::resized();
}

void TarvVerticalScrollbox::visibilityChanged()
{
    if (auto* content = getViewedComponent())
        content->visibilityChanged();
}

void TarvVerticalScrollbox::mouseWheelMove (const juce::MouseEvent& event,
                                            const juce::MouseWheelDetails& wheel)
{
    Clicks::userMoves();
    juce::Viewport::mouseWheelMove (event, wheel);
}

void TarvVerticalScrollbox::visibleAreaChanged (const juce::Rectangle<int>&)
{
    Clicks::userGoesOnMoving(); // the content scrolls on for a while after a drag
    repaint();
}

void TarvVerticalScrollbox::paintOverChildren (juce::Graphics& g)
{
    const auto* content = getViewedComponent();
    if (content == nullptr)
        return;

    const int width = getViewWidth(), height = getViewHeight(), position = getViewPositionY();
    const int longest = std::min (height / 2, 20);
    const int top = std::clamp (position, 0, longest);
    const int bottom = std::clamp (content->getHeight() - position - height, 0, longest);

    auto colour = findColour (TarvLookAndFeel::backgroundColourId, true);
    if (! TarvLookAndFeel::isDarkLook())
    {
        const auto darker = [] (juce::uint8 value) { return static_cast<juce::uint8> (value / 1.1f); };
        colour = juce::Colour (darker (colour.getRed()), darker (colour.getGreen()),
                               darker (colour.getBlue()), colour.getAlpha());
    }

    const auto fillBetween = [&] (int strong, int faint)
    {
        g.setGradientFill (juce::ColourGradient::vertical (
            colour, static_cast<float> (strong), colour.withAlpha (0.0f), static_cast<float> (faint)));
        g.fillRect (0, std::min (strong, faint), width, std::abs (strong - faint));
    };
    if (top > 0)
        fillBetween (0, top);
    if (bottom > 0)
        fillBetween (height, height - bottom);
}
