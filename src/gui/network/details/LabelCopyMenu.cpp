#include "gui/network/details/LabelCopyMenu.h"

static const juce::Identifier partProperty ("copiedPart");

void LabelCopyMenu::addLabel (juce::Label& label, Part part)
{
    label.getProperties().set (partProperty, static_cast<int> (part));
    label.addMouseListener (this, false);
}

juce::String LabelCopyMenu::textToCopy (const juce::String& text, Part part)
{
    if (part == wholeText)
        return text;
    const auto value = text.fromFirstOccurrenceOf (":", false, false);
    auto copied = (value.isEmpty() ? text : value).trim();
    const int open = copied.indexOfChar ('(');
    const int close = copied.indexOfChar (open + 1, ')');
    if (open >= 0 && close > open)
        copied = copied.substring (0, open).trim() + " " + copied.substring (close + 1).trim();
    return copied.trim();
}

void LabelCopyMenu::mouseDown (const juce::MouseEvent& event)
{
    const juce::Component::SafePointer<juce::Label> label (dynamic_cast<juce::Label*> (event.eventComponent));
    if (label == nullptr || ! event.mods.isRightButtonDown())
        return;
    juce::PopupMenu menu;
    menu.addItem ("Copy",
                  [label]
                  {
                      if (label != nullptr)
                          juce::SystemClipboard::copyTextToClipboard (textToCopy (
                              label->getText(),
                              static_cast<Part> (static_cast<int> (label->getProperties()[partProperty]))));
                  });
    menu.showMenuAsync (juce::PopupMenu::Options().withTargetComponent (label).withMousePosition());
}
