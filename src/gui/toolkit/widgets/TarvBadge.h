#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// A short text on a small rounded background, for example the number of new things. Clicks go to the
// component below.
class TarvBadge : public juce::Component
{
public:
    explicit TarvBadge (const juce::String& badgeText);

    void setText (const juce::String& newText);

    // Sets the margins around the background.
    void setInsets (juce::BorderSize<int> newInsets);

    void paint (juce::Graphics& g) override;
    void enablementChanged() override;

private:
    juce::Colour findOwnColour (int lightId, int darkId) const;

    juce::String text;
    juce::BorderSize<int> insets;
};
