#include "gui/toolkit/widgets/ToggleButtonOnOffSlider.h"

#include "gui/toolkit/look/Drawing.h"
#include "gui/toolkit/look/Fonts.h"
#include "gui/toolkit/look/TarvLookAndFeel.h"

#include <algorithm>
#include <cmath>

static constexpr float stepsToTheOtherEnd = 13;

static juce::Font fontFor (float size)
{
    return makeFont (std::min (size * 0.75f, 15.0f));
}

ToggleButtonOnOffSlider::ToggleButtonOnOffSlider (const juce::String& caption,
                                                  juce::Justification placement) :
    TarvCheckBox (caption),
    style (placement)
{
    clicks.setRingOutside (caption.isEmpty() ? 0 : TarvLookAndFeel::ringMargin);
}

int ToggleButtonOnOffSlider::getBestWidth (int height) const
{
    const int size = std::min (knobSize, height);
    const auto caption = getButtonText();
    const auto forText =
        caption.isEmpty() ? 0.0f : textWidth (fontFor (static_cast<float> (size)), caption) + 2;
    return 2 * size + static_cast<int> (std::ceil (forText));
}

void ToggleButtonOnOffSlider::setAnimated (bool shouldBeAnimated)
{
    animated = shouldBeAnimated;
    if (! animated)
        jumpToState();
}

void ToggleButtonOnOffSlider::jumpToState()
{
    stopTimer();
    position = getToggleState() ? 1.0f : 0.0f;
    repaint();
}

void ToggleButtonOnOffSlider::buttonStateChanged()
{
    if (getToggleState() == shownState) // the mouse has entered, left or pressed
        return;
    shownState = getToggleState();
    step = (shownState ? 1 : -1) / stepsToTheOtherEnd;
    if (! isShowing() || ! animated)
        jumpToState();
    else if (! isTimerRunning())
        startTimer (10);
}

void ToggleButtonOnOffSlider::timerCallback()
{
    position += step;
    if (position <= 0 || position >= 1)
        jumpToState();
    repaint();
}

void ToggleButtonOnOffSlider::paintButton (juce::Graphics& g, bool highlighted, bool)
{
    auto trackColour = interpolateColour (findColour (TarvLookAndFeel::switchOffColourId),
                                          findColour (TarvLookAndFeel::switchOnColourId), position);
    if (hasKeyboardFocus (true))
        trackColour = trackColour.withSaturation (std::min (1.0f, trackColour.getSaturation() * 1.3f));
    auto knobColour = findColour (TarvLookAndFeel::switchKnobColourId);
    if (highlighted)
        knobColour = knobColour.contrasting (0.1f);

    const auto width = static_cast<float> (getWidth()), height = static_cast<float> (getHeight());
    const auto size = static_cast<float> (std::max (0, std::min (knobSize, getHeight()) - 1));
    const auto room = width - 2 * size;
    const auto caption = getButtonText();

    float x = 0.5f, textStart = 0;
    const int horizontal = style.getOnlyHorizontalFlags();
    if (horizontal == juce::Justification::left)
        textStart = 2 * size + 2.5f;
    else if (horizontal == juce::Justification::right || caption.isNotEmpty())
        x = room - 0.5f;
    else
        x = width / 2 - size;

    float y = 0.5f;
    const int vertical = style.getOnlyVerticalFlags();
    if (vertical == juce::Justification::bottom)
        y = height - size - 0.5f;
    else if (vertical == juce::Justification::verticallyCentred)
        y = (height - size) / 2;

    const float opacity = isEnabled() ? 1.0f : 0.5f;
    const auto track = PixelGrid (g, *this).align ({ x, y, 2 * size, size });
    g.setColour (trackColour.withMultipliedAlpha (opacity));
    g.fillRoundedRectangle (track, track.getHeight() / 2);

    const auto knob = track.getHeight() - 5;
    g.setColour (knobColour.withMultipliedAlpha (opacity));
    g.fillEllipse (track.getX() + 2.5f + (track.getWidth() - track.getHeight()) * position,
                   track.getY() + 2.5f, knob, knob);

    g.setColour (findColour (textColourId).withMultipliedAlpha (opacity));
    g.setFont (fontFor (size));
    g.drawFittedText (caption, juce::Rectangle<float> (textStart, 0, room - 2, height).toNearestInt(),
                      juce::Justification (vertical | juce::Justification::left), 10);
}
