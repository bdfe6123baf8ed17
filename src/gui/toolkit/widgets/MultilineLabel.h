#pragma once

#include "gui/toolkit/widgets/TarvTextEditor.h"

// A text of any length that wraps. The user can select and copy it.
class MultilineLabel : public TarvTextEditor
{
public:
    MultilineLabel();

    // Sets the height that the text needs at the current width.
    void fitHeight();

    // Replaces the usual colour of texts.
    void setTextColour (juce::Colour colour);
    void clearTextColour();

    void mouseDown (const juce::MouseEvent& event) override;
};
