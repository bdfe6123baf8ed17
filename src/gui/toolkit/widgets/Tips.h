#pragma once

#include <juce_gui_basics/juce_gui_basics.h>
#include <optional>

// Shows the tooltips of the components in a window. For this, JUCE checks the position of the mouse eight
// times a second. This class stops these checks when the mouse hasn't moved for 2 seconds.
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
    // This isn't a child of the content, because all children of the content are shown when a page closes.
    std::optional<juce::TooltipWindow> tip;
};
