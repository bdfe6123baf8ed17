#include "gui/toolkit/boxes/BAlertWindowInfo.h"

#include "gui/toolkit/boxes/BoxOnScreen.h"
#include "gui/toolkit/boxes/BoxRules.h"
#include "platform/display.h"

#include <chrono>
#include <future>

using DialogBoxW::ButtonKind;
using DialogBoxW::DialogKind;
using DialogBoxW::ReturnInfo;

BAlertWindowInfo::BAlertWindowInfo (DialogKind boxKind, const juce::String& boxTitle,
                                    const juce::String& boxMessage, juce::MessageBoxIconType boxIcon) :
    kind (boxKind),
    title (boxTitle),
    message (boxMessage),
    icon (boxIcon)
{
}

void BAlertWindowInfo::addButton (ButtonKind buttonKind, const juce::String& text)
{
    const auto shown = text.isNotEmpty() ? text : boxRules::defaultText (buttonKind);
    if (shown.isNotEmpty())
        buttons.push_back ({ shown, buttonKind });
}

static void call (DialogBoxW::Callback& callback, DialogKind kind, const ReturnInfo& info)
{
    const bool confirmed = boxRules::isConfirmed (info.button);
    switch (kind)
    {
        case DialogKind::information:
            return callback.onInformationClosed (info);
        case DialogKind::error:
            return callback.onErrorClosed (info);
        case DialogKind::confirm:
            return callback.onConfirmResult (confirmed, info);
        case DialogKind::choice:
            return callback.onChoiceResult (info);
        case DialogKind::password:
            return callback.onPasswordResult (confirmed, info);
    }
}

void BAlertWindowInfo::setCallback (DialogBoxW::Callback* callback)
{
    if (callback == nullptr)
        return setAnswer (nullptr);

    setAnswer (
        [reference = callback->getReference(), boxKind = kind] (const ReturnInfo& info)
        {
            // Callbacks are destroyed only on this thread. So the object exists during the call, unless it
            // deletes itself.
            if (const auto* living = reference.lock().get())
                call (**living, boxKind, info);
        });
}

void BAlertWindowInfo::setAnswer (Answer function)
{
    waits = false;
    answer = std::move (function);
}

// Waits for the answer, which arrives through a promise. Returns false if the message loop ends before. Even
// after true, get() can throw, because the promise is broken if the box was deleted without an answer.
static bool waitForAnswer (std::future<ReturnInfo>& answer)
{
    using namespace std::chrono_literals;
    const bool isMessageThread = juce::MessageManager::existsAndIsCurrentThread();
    while (answer.wait_for (isMessageThread ? 0ms : 50ms) != std::future_status::ready)
    {
        auto* messages = juce::MessageManager::getInstanceWithoutCreating();
        if (messages == nullptr || messages->hasStopMessageBeenSent())
            return false;
        if (isMessageThread)
            platform::handleEventsInside (20);
    }
    return true;
}

ButtonKind BAlertWindowInfo::run()
{
    if (! waits)
    {
        BoxOnScreen::show (*this, answer);
        return ButtonKind::cancel;
    }

    auto promise = std::make_shared<std::promise<ReturnInfo>>();
    auto future = promise->get_future();
    BoxOnScreen::show (*this,
                       [kept = std::move (promise)] (const ReturnInfo& info) { kept->set_value (info); });

    result.button = ButtonKind::cancel;
    if (waitForAnswer (future))
    {
        try
        {
            result = future.get();
        }
        catch (const std::future_error&)
        {
        }
    }
    return result.button;
}
