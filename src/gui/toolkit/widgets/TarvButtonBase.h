#pragma once

#include "gui/toolkit/widgets/ToolkitButton.h"

// Base of buttons that draw themselves, such as picture buttons.
class TarvButtonBase : public ToolkitButton<juce::Button>
{
public:
    using ToolkitButton::ToolkitButton;
};
