#include "gui/toolkit/widgets/ToolkitButton.h"

void showPointingHand (juce::Component& component, bool clickable)
{
    component.setMouseCursor (clickable ? juce::MouseCursor::PointingHandCursor
                                        : juce::MouseCursor::ParentCursor);
}

bool isMeant (const juce::Button& button, const juce::MouseEvent& press)
{
    static const void* last = nullptr; // It may be gone.
    static juce::String lastText;
    if (press.getNumberOfClicks() > 1 && (last != &button || lastText != button.getButtonText()))
        return false;
    last = &button;
    lastText = button.getButtonText();
    return true;
}
