#pragma once

#include "gui/toolkit/stack/ToolbarSubWindowContent.h"

// A page whose panel scrolls. RootWindowController::pushScrollablePanel makes it.
class ScrollableSubWindowContent : public ToolbarSubWindowContent
{
public:
    // Takes the panel over.
    explicit ScrollableSubWindowContent (ScrollableSubWindowContentPanel* scrolledPanel);
    ~ScrollableSubWindowContent() override;

    void subWindowShown() override;
    void subWindowSettled() override;

private:
    void componentBeingDeleted (juce::Component& component) override;

    ScrollableSubWindowContentPanel* panel; // Null when it was deleted.
};
