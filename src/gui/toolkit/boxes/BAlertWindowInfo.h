#pragma once

#include "gui/toolkit/boxes/DialogBoxW.h"

#include <functional>
#include <vector>

// Describes one dialog box, and shows it. It can be used on any thread.
class BAlertWindowInfo
{
public:
    using Answer = std::function<void (const DialogBoxW::ReturnInfo&)>;

    BAlertWindowInfo (DialogBoxW::DialogKind boxKind, const juce::String& boxTitle,
                      const juce::String& boxMessage, juce::MessageBoxIconType boxIcon);

    // An empty text means the default text of this kind. If the kind has none, no button is added.
    void addButton (DialogBoxW::ButtonKind buttonKind, const juce::String& text = {});

    // After either of these calls, run() returns at once, even if the argument is null.
    void setCallback (DialogBoxW::Callback* callback);
    void setAnswer (Answer function);

    // Returns the pressed button after the box has closed. `result` then holds the rest of the answer. If
    // run() doesn't wait, it returns `cancel`.
    DialogBoxW::ButtonKind run();

    struct Button
    {
        juce::String text;
        DialogBoxW::ButtonKind kind;
    };

    DialogBoxW::DialogKind kind;
    juce::String title, message;
    juce::MessageBoxIconType icon;
    std::vector<Button> buttons;

    juce::String checkBoxText; // empty: no check box
    bool hasPasswordField = false;

    // Its id, context, check box state and password are the initial values of the box.
    DialogBoxW::ReturnInfo result;

private:
    bool waits = true;
    Answer answer;
};
