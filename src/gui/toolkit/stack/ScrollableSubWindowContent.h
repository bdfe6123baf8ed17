#pragma once

#include "gui/toolkit/stack/ToolbarSubWindowContent.h"

// A page with a panel that scrolls. RootWindowController::pushScrollablePanel creates it.
class ScrollableSubWindowContent : public ToolbarSubWindowContent
{
public:
    // Takes over the ownership of the panel.
    explicit ScrollableSubWindowContent (ScrollableSubWindowContentPanel* scrolledPanel);
    ~ScrollableSubWindowContent() override;

    void subWindowShown() override;
    void subWindowSettled() override;

private:
    void componentBeingDeleted (juce::Component& component) override;

    ScrollableSubWindowContentPanel* panel; // null after it was deleted
};
