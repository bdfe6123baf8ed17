#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// The caret of a text editor. It blinks only while the editor has the keyboard focus. JUCE's own caret never
// stops, and so keeps the processor awake.
class Caret : public juce::CaretComponent
{
public:
    explicit Caret (juce::Component* textEditor) : juce::CaretComponent (textEditor), editor (textEditor) {}

    // Editors also call this when they get or lose the focus.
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
