#pragma once

#include "gui/toolkit/panels/DefaultWindowContent.h"

class RootWindowController;

// A page that slides over the main window. To close a page, hide it, but never delete it. The controller
// slides it out and deletes it later.
class SubWindowContent : public DefaultWindowContent
{
public:
    enum class SlideDirection
    {
        none,
        right,
        left
    };

    explicit SubWindowContent (const juce::String& name = {});
    ~SubWindowContent() override;

    // Returns null before the page is pushed.
    virtual RootWindowController* getRootWindowController() { return rootWindowController; }

    // Called when the page becomes visible. It is called twice when a page above this one closes.
    virtual void subWindowShown() {}

    // Called when the page is on top and its animation has ended.
    virtual void subWindowSettled() {}

    // Called when the page was pushed and has its controller.
    virtual void rootWindowControllerChanged() {}

    void setVisible (bool shouldBeVisible) override;

    // The direction in which the page slides out.
    SlideDirection slideDirection = SlideDirection::right;

private:
    friend class RootWindowController;

    RootWindowController* rootWindowController = nullptr;
    bool controllerAnimating = false; // from a push or pop until the animation has ended
    bool beingRemoved = false;
};
