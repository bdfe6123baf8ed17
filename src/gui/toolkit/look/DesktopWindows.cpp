#include "gui/toolkit/look/DesktopWindows.h"

platform::WindowId windowIdOf (const juce::Component& component)
{
    return static_cast<platform::WindowId> (reinterpret_cast<uintptr_t> (component.getWindowHandle()));
}

juce::Rectangle<int> roomFor (const juce::Component& window, juce::Rectangle<int> bounds)
{
    const auto* display = juce::Desktop::getInstance().getDisplays().getDisplayForRect (bounds);
    if (display == nullptr || display->userArea.isEmpty())
        return bounds;
    const auto frame = window.getPeer()->getFrameSizeIfPresent();
    return frame ? frame->subtractedFrom (display->userArea) : display->userArea;
}

int withSizableFrame (const juce::ResizableWindow& window, int styleFlags)
{
    return window.isResizable() ? styleFlags | juce::ComponentPeer::windowIsResizable : styleFlags;
}
