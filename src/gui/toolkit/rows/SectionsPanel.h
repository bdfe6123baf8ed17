#pragma once

#include <juce_gui_basics/juce_gui_basics.h>
#include <memory>
#include <vector>

// Rows in sections, with or without titles. A click anywhere on a title opens or closes its section.
class SectionsPanel : public juce::PropertyPanel, private juce::ComponentListener
{
public:
    SectionsPanel();
    ~SectionsPanel() override;

    // The insets for a page with such rows. They align the rows with the buttons above.
    static juce::BorderSize<int> getPageInsets() { return { 0, -1, 0, 1 }; }

private:
    class Title;

    void componentChildrenChanged (juce::Component& sections) override;
    void toggleSection (const juce::Component& section);

    std::vector<std::unique_ptr<Title>> titles;
};
