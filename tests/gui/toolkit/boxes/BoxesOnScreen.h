#pragma once

#include "gui/toolkit/boxes/BoxWindow.h"
#include "support/GuiTest.h"

// These functions read and operate the box in front, as the user does.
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

// Waits until the box takes keys. A new box ignores them, because a user who is typing doesn't mean the box.
inline void pressKey (const juce::KeyPress& key)
{
    auto& box = dynamic_cast<BoxWindow&> (*frontBox());
    ASSERT_TRUE (runUntil ([&] { return box.takesKeys(); }));
    box.getPeer()->handleKeyPress (key);
    runMessages();
}

inline void pressButton (const juce::String& text)
{
    auto* button =
        find<juce::TextButton> (*frontBox(), [&] (juce::TextButton& b) { return b.getButtonText() == text; });
    ASSERT_NE (button, nullptr) << text;
    click (*button);
}

} // namespace support
