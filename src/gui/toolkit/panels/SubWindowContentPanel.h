#pragma once

#include "gui/toolkit/panels/SolidComponent.h"

#include <algorithm>

class ToolbarSubWindowContent;

// Base of the panels below the top bar of a page. Derive pages from one of the two classes below.
class SubWindowPanelBase : public SolidComponent
{
public:
    // The page that contains this panel and deletes it. Null before attachedToSubWindow().
    ToolbarSubWindowContent* ownerContent = nullptr;

    // Called when the page has taken over the panel, but isn't on screen yet.
    virtual void attachedToSubWindow() {}

    // Called when the page becomes visible. It is called twice when a page above this one closes.
    virtual void subWindowShown() {}

    // Called when the page is on top and its animation has ended.
    virtual void subWindowSettled() {}

protected:
    explicit SubWindowPanelBase (const juce::String& name) : SolidComponent (name) {}
};

// A panel that fills its page. Pass it to ToolbarSubWindowContent.
class SubWindowContentPanel : public SubWindowPanelBase
{
public:
    explicit SubWindowContentPanel (const juce::String& name = {}) : SubWindowPanelBase (name) {}
};

// A panel that scrolls within its page. Pass it to RootWindowController::pushScrollablePanel. Its
// layoutContent() must set its height. Its name is the title of the page.
class ScrollableSubWindowContentPanel : public SubWindowPanelBase
{
public:
    explicit ScrollableSubWindowContentPanel (const juce::String& name = {}) : SubWindowPanelBase (name)
    {
        widthDrivenLayout = true;
    }

protected:
    // Returns the horizontal range for the contents of the page. It is aligned with the top bar, and centred
    // in a wide window.
    juce::Range<int> getColumn (int widest) const
    {
        constexpr int left = 10, right = 2; // the scroll bar is beside the panel
        const int room = std::max (0, getWidth() - left - right);
        const int width = std::min (room, widest);
        return juce::Range<int>::withStartAndLength (left + (room - width) / 2, width);
    }
};
