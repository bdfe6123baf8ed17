#include "gui/toolkit/stack/SubWindowContent.h"

#include "gui/toolkit/stack/RootWindowController.h"

SubWindowContent::SubWindowContent (const juce::String& name) : DefaultWindowContent (name) {}

SubWindowContent::~SubWindowContent() = default;

void SubWindowContent::setVisible (bool shouldBeVisible)
{
    if (beingRemoved && shouldBeVisible) // the end of its animation would show the page again
        return;
    if (! shouldBeVisible && rootWindowController != nullptr
        && rootWindowController->closesWhenHidden (*this))
    {
        rootWindowController->removeSubWindow (this);
        return;
    }

    const bool wasVisible = isVisible();
    DefaultWindowContent::setVisible (shouldBeVisible);
    if (! wasVisible && isShowing())
        subWindowShown();
}
