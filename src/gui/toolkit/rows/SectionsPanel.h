#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// Rows, in sections with titles or without. A click anywhere on a title opens and closes its section.
class SectionsPanel : public juce::PropertyPanel
{
public:
    SectionsPanel();

    // Of a page with such rows: they stand in line with the buttons above them.
    static juce::BorderSize<int> getPageInsets() { return { 0, -1, 0, 1 }; }

    void mouseUp (const juce::MouseEvent& event) override;
};
