#include "gui/toolkit/rows/TarvLinkPropertyComponent.h"

#include "gui/toolkit/look/Drawing.h"
#include "gui/toolkit/look/Fonts.h"
#include "platform/system.h"

TarvLinkPropertyComponent::TarvLinkPropertyComponent (const juce::URL& url, const juce::String& text) :
    TarvPropertyComponentBaseFullWidth (24, 0, {}),
    link (text.isEmpty() ? url.toString (true) : text, url)
{
    addAndMakeVisible (link);
}

// JUCE draws a link darker under the mouse, which makes it invisible in the dark look.
void TarvLinkPropertyComponent::Link::paintButton (juce::Graphics& g, bool highlighted, bool down)
{
    const auto towards = findColour (juce::Label::textColourId);
    g.setColour (interpolateColour (findColour (textColourId), towards,
                                    down          ? 0.7f
                                    : highlighted ? 0.4f
                                                  : 0)
                     .withMultipliedAlpha (isEnabled() ? 1.0f : 0.4f));
    g.setFont (makeFont (15.0f));
    g.drawText (getButtonText(), getLocalBounds(), juce::Justification::centredLeft);
}

void TarvLinkPropertyComponent::Link::clicked()
{
    platform::openUrl (getURL().toString (true).toStdString());
}
