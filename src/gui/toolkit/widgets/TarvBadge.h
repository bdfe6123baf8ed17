#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// A small pill with a short text, for example the number of new things. Clicks go to what lies beneath.
class TarvBadge : public juce::Component
{
public:
    explicit TarvBadge (const juce::String& badgeText);

    void setText (const juce::String& newText);

    // Room around the pill.
    void setInsets (juce::BorderSize<int> newInsets);

    void paint (juce::Graphics& g) override;
    void enablementChanged() override;

private:
    juce::Colour findOwnColour (int lightId, int darkId) const;

    juce::String text;
    juce::BorderSize<int> insets;
};
