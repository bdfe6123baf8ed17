#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// The caret of a text editor. It blinks only while the editor has the focus: JUCE's own never stops, and
// keeps the processor awake where nobody sees it.
class Caret : public juce::CaretComponent
{
public:
    explicit Caret (juce::Component* textEditor) : juce::CaretComponent (textEditor), editor (textEditor) {}

    // Editors call it when they get or lose the focus too.
    void setCaretPosition (const juce::Rectangle<int>& characterArea) override;

private:
    struct Blinking : juce::Timer
    {
        explicit Blinking (Caret& owner) : caret (owner) {}

        void timerCallback() override { caret.show (! caret.isVisible()); }

        Caret& caret;
    };

    void show (bool shown);

    const juce::Component* const editor;
    Blinking blinking{ *this };
};
