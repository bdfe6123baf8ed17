#pragma once

#include <juce_gui_basics/juce_gui_basics.h>
#include <memory>

// Scrolls its content vertically. A shadow at an edge shows that there is more.
class TarvVerticalScrollbox : public juce::Viewport
{
public:
    explicit TarvVerticalScrollbox (std::unique_ptr<juce::Component> content);

    void resized() override;
    void mouseWheelMove (const juce::MouseEvent& event, const juce::MouseWheelDetails& wheel) override;
    void visibilityChanged() override;
    void paintOverChildren (juce::Graphics& g) override;
    void visibleAreaChanged (const juce::Rectangle<int>& area) override;
};
