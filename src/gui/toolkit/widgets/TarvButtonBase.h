#pragma once

#include "gui/toolkit/widgets/ToolkitButton.h"

// Base of buttons that draw themselves, such as those made of a picture.
class TarvButtonBase : public ToolkitButton<juce::Button>
{
public:
    using ToolkitButton::ToolkitButton;
};
