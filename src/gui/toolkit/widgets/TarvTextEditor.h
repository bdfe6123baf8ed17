#pragma once

#include "foundation/BString.h"

#include <functional>
#include <juce_gui_basics/juce_gui_basics.h>

// The program's text editor. Escape brings back the text, perhaps none, that stood there before the user
// typed. When he has typed nothing the key goes on to the window, which leaves the page. Ctrl with the mouse
// wheel changes the size of its font. A single line stands in the middle of its height.
class TarvTextEditor : public juce::TextEditor
{
public:
    explicit TarvTextEditor (const juce::String& name = {});

    // A text that the user has not typed: Escape does not go back behind it.
    void showText (const juce::String& text);

    // After Return, or when the keyboard goes on to another part of the window. Whoever goes to another
    // program may come back and type the rest.
    void setOnFinished (std::function<void()> function);

    // The window is put away: who has typed there is done, also when he has gone to another program before.
    static void finishIn (const juce::Component& window);

    // Keeps the size that the user chooses in this section of the settings. Nothing calls this yet.
    void setFontSizeSection (const Tarv::BString& section) { fontSizeSection = section; }

    void setZoomable (bool shouldBeZoomable) { zoomable = shouldBeZoomable; }

    // Also in an editor of many lines, where Return starts a new one. Nothing calls this yet.
    void setCtrlReturnActsAsReturn (bool shouldAct) { ctrlReturnActsAsReturn = shouldAct; }

    void setFontHeight (float height);
    void zoom (float factor);

    void resized() override;
    bool keyPressed (const juce::KeyPress& key) override;
    void focusGained (FocusChangeType cause) override;
    void focusLost (FocusChangeType cause) override;
    void performPopupMenuAction (int menuItem) override;
    void mouseWheelMove (const juce::MouseEvent& event, const juce::MouseWheelDetails& wheel) override;
    void mouseMagnify (const juce::MouseEvent& event, float scale) override;
    void lookAndFeelChanged() override;
    void enablementChanged() override;

private:
    bool bringBackText();

    juce::String textBefore;    // when the user began with it, or last confirmed it by Return
    bool isInterrupted = false; // The whole window has lost the keyboard.
    std::function<void()> onFinished;
    Tarv::BString fontSizeSection;
    bool ctrlReturnActsAsReturn = false;
    bool zoomable = true;
};
