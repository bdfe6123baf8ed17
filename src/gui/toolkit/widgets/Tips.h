#pragma once

#include <juce_gui_basics/juce_gui_basics.h>
#include <optional>

// Shows the tooltips of the components in a window. JUCE checks the mouse eight times a second for this.
// Here, this stops when the mouse hasn't moved for 2 seconds.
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
        tip; // has a window of its own, because closing a page shows all children of the content
};
