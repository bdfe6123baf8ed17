#pragma once

#include "foundation/BString.h"

#include <juce_gui_basics/juce_gui_basics.h>

// The program's text editor. Escape brings back the text that stood there before the user typed; without one
// the key goes on to the window, which leaves the page. Ctrl with the mouse wheel changes the size of its
// font. A single line stands in the middle of its height.
class TarvTextEditor : public juce::TextEditor
{
public:
    explicit TarvTextEditor (const juce::String& name = {});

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
    void mouseWheelMove (const juce::MouseEvent& event, const juce::MouseWheelDetails& wheel) override;
    void mouseMagnify (const juce::MouseEvent& event, float scale) override;
    void lookAndFeelChanged() override;
    void enablementChanged() override;

private:
    bool bringBackText();

    juce::String textBefore; // when it got the keyboard, or was last confirmed by Return
    Tarv::BString fontSizeSection;
    bool ctrlReturnActsAsReturn = false;
    bool zoomable = true;
};
