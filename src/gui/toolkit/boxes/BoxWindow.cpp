#include "gui/toolkit/boxes/BoxWindow.h"

#include "gui/toolkit/boxes/BoxRules.h"

static const char* const passwordField = "password";

BoxWindow::BoxWindow (const BAlertWindowInfo& description) :
    juce::AlertWindow (boxRules::titleToShow (description.title), description.message, description.icon,
                       juce::TopLevelWindow::getActiveTopLevelWindow())
{
    if (description.hasPasswordField)
    {
        addTextEditor (passwordField, description.result.password, "password", true);
        // As for the buttons, which stand below it: else these get the keys, and take letters as shortcuts.
        getTextEditor (passwordField)->setExplicitFocusOrder (1);
    }

    std::vector<juce::String> texts;
    for (const auto& button : description.buttons)
        texts.push_back (button.text);
    const auto keys = boxRules::shortcutsFor (texts);
    for (size_t i = 0; i < keys.size(); ++i)
        addButton (texts[i], static_cast<int> (description.buttons[i].kind), keys[i].first, keys[i].second);

    if (description.checkBoxText.isNotEmpty())
    {
        checkBox = std::make_unique<TarvCheckBox> (description.checkBoxText);
        checkBox->setName ({}); // JUCE would write it above.
        checkBox->setToggleState (description.result.checkBoxState, juce::dontSendNotification);
        checkBox->setSize (100, 25);
        checkBox->changeWidthToFitText();
        addCustomComponent (checkBox.get());
    }
    alignFields();
}

BoxWindow::~BoxWindow()
{
    if (checkBox != nullptr)
        removeCustomComponent (0);
}

void BoxWindow::readFields (DialogBoxW::ReturnInfo& result) const
{
    if (checkBox != nullptr)
        result.checkBoxState = checkBox->getToggleState();
    if (getTextEditor (passwordField) != nullptr)
        result.password = getTextEditorContents (passwordField);
}

void BoxWindow::lookAndFeelChanged()
{
    AlertWindow::lookAndFeelChanged();
    alignFields();
}

// Below the text, where JUCE begins them further left.
void BoxWindow::alignFields()
{
    constexpr int textLeft = 81, tickBoxInset = 4, rightEdge = 20;
    if (checkBox != nullptr)
        checkBox->setTopLeftPosition (textLeft - tickBoxInset, checkBox->getY());
    if (auto* field = getTextEditor (passwordField))
        field->setBounds (textLeft, field->getY(), getWidth() - textLeft - rightEdge, field->getHeight());
}
