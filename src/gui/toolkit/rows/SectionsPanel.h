#pragma once

#include <juce_gui_basics/juce_gui_basics.h>
#include <memory>
#include <vector>

// Rows, in sections with titles or without. A click anywhere on a title opens and closes its section.
class SectionsPanel : public juce::PropertyPanel, private juce::ComponentListener
{
public:
    SectionsPanel();
    ~SectionsPanel() override;

    // Of a page with such rows: they stand in line with the buttons above them.
    static juce::BorderSize<int> getPageInsets() { return { 0, -1, 0, 1 }; }

private:
    class Title;

    void componentChildrenChanged (juce::Component& sections) override;
    void toggleSection (const juce::Component& section);

    std::vector<std::unique_ptr<Title>> titles;
};
