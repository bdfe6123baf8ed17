#include "gui/toolkit/boxes/BoxOnScreen.h"

#include "gui/toolkit/boxes/BoxRules.h"
#include "gui/toolkit/look/TarvLookAndFeel.h"

#include <mutex>

using DialogBoxW::ButtonKind;

namespace
{

// All boxes with an id, from the call that asks for them on.
struct OpenBoxes
{
    std::mutex lock;
    std::vector<BoxOnScreen*> boxes;
};

OpenBoxes& openBoxes()
{
    static OpenBoxes list;
    return list;
}

} // namespace

BoxOnScreen::BoxOnScreen (const BAlertWindowInfo& description, BAlertWindowInfo::Answer answerFunction) :
    info (description),
    answer (std::move (answerFunction))
{
    if (info.result.dialogId.isEmpty())
        return;
    auto& list = openBoxes();
    const std::lock_guard hold (list.lock);
    list.boxes.push_back (this);
}

BoxOnScreen::~BoxOnScreen()
{
    auto& list = openBoxes();
    const std::lock_guard hold (list.lock);
    std::erase (list.boxes, this);
}

void BoxOnScreen::show (const BAlertWindowInfo& description, BAlertWindowInfo::Answer answer)
{
    juce::MessageManager::callAsync ([box = std::make_shared<BoxOnScreen> (description, std::move (answer))]
                                     { box->open(); });
}

void BoxOnScreen::open()
{
    bool isSettled = false;
    {
        const std::lock_guard hold (openBoxes().lock);
        isSettled = closeRequested;
    }
    if (isSettled)
        return closed (ButtonKind::cancel);

    TarvLookAndFeel::ensureInstalled();
    buildWindow();
    window->setVisible (true);
    window->toFront (true);
    window->enterModalState (
        true,
        juce::ModalCallbackFunction::create ([box = shared_from_this()] (int button)
                                             { box->closed (static_cast<ButtonKind> (button)); }),
        true);
}

void BoxOnScreen::buildWindow()
{
    window = new juce::AlertWindow (boxRules::titleToShow (info.title), info.message, info.icon,
                                    juce::TopLevelWindow::getActiveTopLevelWindow());
    if (info.hasPasswordField)
        window->addTextEditor ("password", info.result.password, "password", true);

    std::vector<juce::String> texts;
    for (const auto& button : info.buttons)
        texts.push_back (button.text);
    const auto keys = boxRules::shortcutsFor (texts);
    for (size_t i = 0; i < keys.size(); ++i)
        window->addButton (texts[i], static_cast<int> (info.buttons[i].kind), keys[i].first, keys[i].second);

    if (info.checkBoxText.isNotEmpty())
    {
        checkBox = std::make_unique<TarvCheckBox> (info.checkBoxText);
        checkBox->setName ({}); // The window writes it above.
        checkBox->setToggleState (info.result.checkBoxState, juce::dontSendNotification);
        checkBox->setSize (100, 25);
        checkBox->changeWidthToFitText();
        window->addCustomComponent (checkBox.get());
    }
}

void BoxOnScreen::closed (ButtonKind button)
{
    auto result = info.result;
    result.button = button;
    {
        auto& list = openBoxes();
        const std::lock_guard hold (list.lock);
        std::erase (list.boxes, this);
        if (closeRequested)
            result.button = ButtonKind::cancel;
    }

    if (window != nullptr && checkBox != nullptr)
    {
        result.checkBoxState = checkBox->getToggleState();
        window->removeCustomComponent (0);
    }
    if (window != nullptr && info.hasPasswordField)
        result.password = window->getTextEditorContents ("password");

    if (answer != nullptr)
        answer (result);
}

bool BoxOnScreen::close (const juce::String& dialogId)
{
    bool found = false;
    {
        auto& list = openBoxes();
        const std::lock_guard hold (list.lock);
        for (auto* box : list.boxes)
            if (box->info.result.dialogId == dialogId && ! box->closeRequested)
                box->closeRequested = found = true;
    }

    if (found && juce::MessageManager::existsAndIsCurrentThread())
        closeMarkedWindows();
    else if (found)
        juce::MessageManager::callAsync (closeMarkedWindows);
    return found;
}

void BoxOnScreen::closeMarkedWindows()
{
    std::vector<juce::Component::SafePointer<juce::AlertWindow>> windows;
    {
        auto& list = openBoxes();
        const std::lock_guard hold (list.lock);
        for (auto* box : list.boxes)
            if (box->closeRequested)
                windows.push_back (box->window);
    }
    for (auto& marked : windows)
        if (marked != nullptr)
            marked->exitModalState (0);
}
