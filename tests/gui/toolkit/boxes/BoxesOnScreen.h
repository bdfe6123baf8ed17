#pragma once

#include "gui/toolkit/widgets/MultilineLabel.h"
#include "support/GuiTest.h"

// The box in front, as its user sees it.
namespace support
{

inline juce::AlertWindow* frontBox()
{
    return dynamic_cast<juce::AlertWindow*> (
        juce::ModalComponentManager::getInstance()->getModalComponent (0));
}

inline juce::String messageOf (juce::Component& box)
{
    return find<MultilineLabel> (box, [] (MultilineLabel&) { return true; })->getText();
}

inline bool waitForBox()
{
    return runUntil ([] { return frontBox() != nullptr; });
}

inline bool waitForNoBox()
{
    return runUntil ([] { return frontBox() == nullptr; });
}

inline void pressButton (const juce::String& text)
{
    auto* button =
        find<juce::TextButton> (*frontBox(), [&] (juce::TextButton& b) { return b.getButtonText() == text; });
    ASSERT_NE (button, nullptr) << text;
    click (*button);
}

} // namespace support
