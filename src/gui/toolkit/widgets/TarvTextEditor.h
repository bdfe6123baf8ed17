#pragma once

#include "foundation/BString.h"

#include <functional>
#include <juce_gui_basics/juce_gui_basics.h>

// The program's text editor. Escape restores the text from before the user typed. If the user has typed
// nothing, Escape goes to the window, which closes the page. Ctrl with the mouse wheel changes the font size.
// A single line is centred vertically.
class TarvTextEditor : public juce::TextEditor
{
public:
    explicit TarvTextEditor (const juce::String& name = {});

    // Sets a text that the user hasn't typed. From now on, Escape restores this text.
    void showText (const juce::String& text);

    // `function` is called after Return, or when the keyboard focus moves to another part of the window. It
    // isn't called when the user switches to another program, because he may come back and go on typing.
    void setOnFinished (std::function<void()> function);

    // Call this when the window is hidden or minimised. It finishes the text that the user has typed there
    // last, even if he has switched to another program since.
    static void finishIn (const juce::Component& window);

    // Stores the font size that the user chooses in this section of the settings. Not used yet.
    void setFontSizeSection (const Tarv::BString& section) { fontSizeSection = section; }

    void setZoomable (bool shouldBeZoomable) { zoomable = shouldBeZoomable; }

    // Ctrl+Return then acts as Return, even in an editor with several lines, where Return begins a new line.
    // Not used yet.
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

    juce::String textBefore;    // the text when the user began to edit it, or last pressed Return
    bool isInterrupted = false; // whether the whole window has lost the keyboard focus
    std::function<void()> onFinished;
    Tarv::BString fontSizeSection;
    bool ctrlReturnActsAsReturn = false;
    bool zoomable = true;
};
