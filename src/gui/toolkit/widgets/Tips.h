#pragma once

#include <juce_gui_basics/juce_gui_basics.h>
#include <optional>

// Shows the tips of what lies in a window, where the mouse rests. JUCE looks eight times a second whether it
// does: that ends when it has not moved for a while.
class Tips : private juce::MouseListener, private juce::Timer
{
public:
    explicit Tips (juce::Component& windowContent) : content (windowContent)
    {
        content.addMouseListener (this, true);
    }

    ~Tips() override { content.removeMouseListener (this); }

private:
    void mouseEnter (const juce::MouseEvent&) override { look(); }

    void mouseMove (const juce::MouseEvent&) override { look(); }

    void look()
    {
        constexpr int longerThanATipTakes = 2000;
        if (! tip)
            tip.emplace();
        startTimer (longerThanATipTakes);
    }

    void timerCallback() override
    {
        if (tip->isVisible())
            return;
        stopTimer();
        tip.reset();
    }

    juce::Component& content;
    std::optional<juce::TooltipWindow>
        tip; // A window of its own: closing pages show all children of the content.
};
