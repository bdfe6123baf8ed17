#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// Rows in sections with titles. A click anywhere on a title opens and closes its section.
class SectionsPanel : public juce::PropertyPanel
{
public:
    SectionsPanel();

    void mouseUp (const juce::MouseEvent& event) override;
};
