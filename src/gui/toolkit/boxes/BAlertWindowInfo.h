#pragma once

#include "gui/toolkit/boxes/DialogBoxW.h"

#include <functional>
#include <vector>

// Describes one box, and shows it. Any thread.
class BAlertWindowInfo
{
public:
    using Answer = std::function<void (const DialogBoxW::ReturnInfo&)>;

    BAlertWindowInfo (DialogBoxW::DialogKind boxKind, const juce::String& boxTitle,
                      const juce::String& boxMessage, juce::MessageBoxIconType boxIcon);

    // An empty text stands for the kind's own; without that there is no button.
    void addButton (DialogBoxW::ButtonKind buttonKind, const juce::String& text = {});

    // Either makes run() return at once, even without a callback or function.
    void setCallback (DialogBoxW::Callback* callback);
    void setAnswer (Answer function);

    // The pressed button once the box is closed; `result` holds the rest of the answer. Cancel when it
    // returned at once.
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

    juce::String checkBoxText; // Empty: no check box.
    bool hasPasswordField = false;

    // Id, context, state of the check box and password are what the box begins with.
    DialogBoxW::ReturnInfo result;

private:
    bool waits = true;
    Answer answer;
};
