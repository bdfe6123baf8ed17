#include "gui/toolkit/widgets/ToolkitButton.h"

void showPointingHand (juce::Component& component, bool clickable)
{
    component.setMouseCursor (clickable ? juce::MouseCursor::PointingHandCursor
                                        : juce::MouseCursor::ParentCursor);
}
