#pragma once

#include "gui/toolkit/widgets/ToolkitButton.h"

class TarvToggleButton : public ToolkitButton<juce::ToggleButton>
{
public:
    explicit TarvToggleButton (const juce::String& caption = {});
};
