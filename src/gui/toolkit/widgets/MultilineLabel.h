#pragma once

#include "gui/toolkit/widgets/TarvTextEditor.h"

// A text of any length that wraps, and that can be selected and copied.
class MultilineLabel : public TarvTextEditor
{
public:
    MultilineLabel();

    // As high as the text needs at the present width.
    void fitHeight();

    // Instead of the colour of all texts.
    void setTextColour (juce::Colour colour);
    void clearTextColour();

    void mouseDown (const juce::MouseEvent& event) override;
};
