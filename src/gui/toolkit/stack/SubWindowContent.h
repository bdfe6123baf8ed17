#pragma once

#include "gui/toolkit/panels/DefaultWindowContent.h"

class RootWindowController;

// A page that slides over the main window. It is closed by hiding it, never by deleting it: the controller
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

    // Null before the page is pushed.
    virtual RootWindowController* getRootWindowController() { return rootWindowController; }

    // The page comes into view. One that is uncovered hears it twice.
    virtual void subWindowShown() {}

    // It is the top page, and stands still.
    virtual void subWindowSettled() {}

    // It was pushed, and has its controller now.
    virtual void rootWindowControllerChanged() {}

    void setVisible (bool shouldBeVisible) override;

    // Where it leaves to.
    SlideDirection slideDirection = SlideDirection::right;

private:
    friend class RootWindowController;

    RootWindowController* rootWindowController = nullptr;
    bool controllerAnimating = false; // From a push or pop until it stands still.
    bool beingRemoved = false;
};
