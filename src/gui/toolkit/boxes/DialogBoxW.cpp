#include "gui/toolkit/boxes/DialogBoxW.h"

#include "foundation/juce/JuceText.h"
#include "gui/toolkit/boxes/BAlertWindowInfo.h"
#include "gui/toolkit/boxes/BoxOnScreen.h"
#include "gui/toolkit/boxes/BoxRules.h"

using juce::MessageBoxIconType;
using Tarv::toJuce;

namespace DialogBoxW
{

static BAlertWindowInfo makeMessage (DialogKind kind, const juce::String& message,
                                     const juce::String& dialogId)
{
    const bool isError = kind == DialogKind::error;
    BAlertWindowInfo box (kind, isError ? "Error" : "Information", message,
                          isError ? MessageBoxIconType::WarningIcon : MessageBoxIconType::InfoIcon);
    box.addButton (ButtonKind::ok);
    box.result.dialogId = dialogId;
    return box;
}

static BAlertWindowInfo makeQuestion (const juce::String& message, const juce::String& checkBoxText,
                                      const juce::String& dialogId)
{
    BAlertWindowInfo box (DialogKind::confirm, "Confirm", message, MessageBoxIconType::QuestionIcon);
    for (const auto button : { ButtonKind::yes, ButtonKind::no, ButtonKind::cancel })
        box.addButton (button);
    box.checkBoxText = checkBoxText;
    box.result.dialogId = dialogId;
    return box;
}

void showInformation (const juce::String& message, const juce::String& dialogId)
{
    makeMessage (DialogKind::information, message, dialogId).run();
}

void showInformation (const juce::String& message, Callback* callback, const juce::String& dialogId)
{
    auto box = makeMessage (DialogKind::information, message, dialogId);
    box.setCallback (callback);
    box.run();
}

void showInformation (const Tarv::BString& message, const Tarv::BString& dialogId)
{
    showInformation (toJuce (message), nullptr, toJuce (dialogId));
}

void showError (const juce::String& message, const juce::String& dialogId)
{
    auto box = makeMessage (DialogKind::error, message, dialogId);
    box.setCallback (nullptr);
    box.run();
}

void showError (const Tarv::BString& message, const Tarv::BString& dialogId)
{
    showError (toJuce (message), toJuce (dialogId));
}

ButtonKind confirm (const juce::String& message, const juce::String& checkBoxText, bool& checkBoxState,
                    const juce::String& dialogId)
{
    auto box = makeQuestion (message, checkBoxText, dialogId);
    box.result.checkBoxState = checkBoxState;
    const auto button = box.run();
    if (button != ButtonKind::cancel)
        checkBoxState = box.result.checkBoxState;
    return button;
}

bool askYesNoCancel (const juce::String& message, bool* cancelled, const juce::String& dialogId)
{
    const auto button = makeQuestion (message, {}, dialogId).run();
    if (cancelled != nullptr && button == ButtonKind::cancel)
        *cancelled = true;
    return button == ButtonKind::yes;
}

bool askYesNoCancel (const Tarv::BString& message, const Tarv::BString& dialogId)
{
    return askYesNoCancel (toJuce (message), nullptr, toJuce (dialogId));
}

void confirmWithCallback (const juce::String& message, const juce::String& checkBoxText, Callback* callback,
                          const juce::String& dialogId, void* context)
{
    auto box = makeQuestion (message, checkBoxText, dialogId);
    box.result.context = context;
    box.setCallback (callback);
    box.run();
}

void confirmAsync (const juce::String& message, std::function<void (bool, const ReturnInfo&)> function,
                   const juce::String& dialogId)
{
    auto box = makeQuestion (message, {}, dialogId);
    box.setAnswer (
        [given = std::move (function)] (const ReturnInfo& answer)
        {
            if (given != nullptr)
                given (boxRules::isConfirmed (answer.button), answer);
        });
    box.run();
}

void showChoice (const juce::String& message, const juce::String& text1, const juce::String& text2,
                 const juce::String& text3, Callback* callback, const juce::String& dialogId,
                 const juce::String& cancelText)
{
    BAlertWindowInfo box (DialogKind::choice, "Info", message, MessageBoxIconType::InfoIcon);
    box.addButton (ButtonKind::first, text1);
    box.addButton (ButtonKind::second, text2);
    box.addButton (ButtonKind::third, text3);
    box.addButton (ButtonKind::cancel, cancelText);
    box.result.dialogId = dialogId;
    box.setCallback (callback);
    box.run();
}

bool askForPassword (BAlertWindowInfo& box, const juce::String& checkBoxText, bool& checkBoxState,
                     juce::String& password, const juce::String& dialogId)
{
    box.addButton (ButtonKind::ok);
    box.addButton (ButtonKind::cancel);
    box.hasPasswordField = true;
    box.checkBoxText = checkBoxText;
    box.result.checkBoxState = checkBoxState;
    box.result.password = password;
    box.result.dialogId = dialogId;
    if (! boxRules::isConfirmed (box.run()))
        return false;

    checkBoxState = box.result.checkBoxState;
    password = box.result.password;
    return true;
}

bool closeDialogs (const juce::String& dialogId)
{
    return BoxOnScreen::close (dialogId);
}

} // namespace DialogBoxW
