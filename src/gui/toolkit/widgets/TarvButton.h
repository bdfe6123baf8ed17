#pragma once

#include "gui/toolkit/look/TarvLookAndFeel.h"
#include "gui/toolkit/widgets/ToolkitButton.h"

// The program's text button. getBestWidthForHeight() returns the width that its text needs.
class TarvButton : public ToolkitButton<juce::TextButton>
{
public:
    using Style = TarvLookAndFeel::ButtonStyle;

    explicit TarvButton (const juce::String& caption = {});

    const Style& getStyle() const { return style; }

    void setStyle (const Style& newStyle);

    // Limits the width of the button. 0: no limit.
    void setMaximumWidth (int width);

    void resized() override;
    void paintButton (juce::Graphics& g, bool highlighted, bool down) override;

private:
    Style style;
    int maximumWidth = 0;
};
