#pragma once

#include "gui/toolkit/panels/SolidComponent.h"

#include <algorithm>

class ToolbarSubWindowContent;

// What a page shows below its top bar. Pages derive from one of the two classes below.
class SubWindowPanelBase : public SolidComponent
{
public:
    // The page that holds this panel and deletes it; null before that.
    ToolbarSubWindowContent* ownerContent = nullptr;

    // The page holds the panel now, but is not on screen yet.
    virtual void attachedToSubWindow() {}

    // The page comes into view. A page that is uncovered hears it twice.
    virtual void subWindowShown() {}

    // It is the top page, and stands still.
    virtual void subWindowSettled() {}

protected:
    explicit SubWindowPanelBase (const juce::String& name) : SolidComponent (name) {}
};

// Fills the page: hand it to ToolbarSubWindowContent.
class SubWindowContentPanel : public SubWindowPanelBase
{
public:
    explicit SubWindowContentPanel (const juce::String& name = {}) : SubWindowPanelBase (name) {}
};

// Scrolls within the page: hand it to RootWindowController::pushScrollablePanel. Its layoutContent() sets its
// height. The name is the page's title.
class ScrollableSubWindowContentPanel : public SubWindowPanelBase
{
public:
    explicit ScrollableSubWindowContentPanel (const juce::String& name = {}) : SubWindowPanelBase (name)
    {
        widthDrivenLayout = true;
    }

protected:
    // For what the page holds: in line with the top bar, and in the middle of a wide window.
    juce::Range<int> getColumn (int widest) const
    {
        constexpr int left = 10, right = 2; // The scroll bar has its room beside the panel.
        const int room = std::max (0, getWidth() - left - right);
        const int width = std::min (room, widest);
        return juce::Range<int>::withStartAndLength (left + (room - width) / 2, width);
    }
};
