#include "gui/toolkit/look/DesktopWindows.h"

platform::WindowId windowIdOf (const juce::Component& component)
{
    return static_cast<platform::WindowId> (reinterpret_cast<uintptr_t> (component.getWindowHandle()));
}

int withSizableFrame (const juce::ResizableWindow& window, int styleFlags)
{
    return window.isResizable() ? styleFlags | juce::ComponentPeer::windowIsResizable : styleFlags;
}
