#include "gui/network/details/EnterPasswordPanel.h"

#include "foundation/juce/JuceText.h"

#include <algorithm>

static constexpr int margin = 20, gap = 10, widest = 600, fieldHeight = 25, buttonHeight = 30;

EnterPasswordPanel::EnterPasswordPanel (Listener& owner, Mode firstMode) :
    SolidComponent ("EnterPasswordPanel"),
    listener (owner),
    mode (firstMode)
{
    widthDrivenLayout = true;
    message.applyFontToAllText (usernameLabel.getFont().boldened());
    addChildComponent (message);
    addField (usernameLabel, usernameField);
    addField (passwordLabel, passwordField);
    passwordField.setPasswordCharacter ('*');

    usernameField.onReturnKey = [this]
    {
        if (mode == userOnly)
            listener.okClicked (*this);
        else
            passwordField.grabKeyboardFocus();
    };
    passwordField.onReturnKey = [this] { listener.okClicked (*this); };
    okButton.onClick = [this] { listener.okClicked (*this); };
    cancelButton.onClick = [this] { listener.cancelClicked (*this); };
    cancelButton.setColour (juce::TextButton::buttonColourId, juce::Colour (0xffff3030));
    addAndMakeVisible (okButton);
    addAndMakeVisible (cancelButton);
    update();
}

void EnterPasswordPanel::addField (TarvLabel& label, TarvTextEditor& field)
{
    label.setBorderSize ({});
    field.setSelectAllWhenFocused (true); // so that typing replaces a wrong text
    field.onTextChange = [this] { update(); };
    addChildComponent (label);
    addChildComponent (field);
}

void EnterPasswordPanel::setMode (Mode newMode)
{
    if (mode == newMode)
        return;
    mode = newMode;
    update();
    updateLayout();
}

void EnterPasswordPanel::setMessage (const juce::String& text)
{
    if (message.getText() == text)
        return;
    message.setText (text, false);
    message.setVisible (text.isNotEmpty());
    updateLayout();
}

void EnterPasswordPanel::setUsername (const Tarv::BString& text)
{
    usernameField.showText (Tarv::toJuce (text));
    update();
}

void EnterPasswordPanel::setPassword (const Tarv::BString& text)
{
    passwordField.showText (Tarv::toJuce (text));
    update();
}

Tarv::BString EnterPasswordPanel::getUsername() const
{
    return mode == passwordOnly ? Tarv::BString() : Tarv::fromJuce (usernameField.getText().trim());
}

Tarv::BString EnterPasswordPanel::getPassword() const
{
    return mode == userOnly ? Tarv::BString() : Tarv::fromJuce (passwordField.getText());
}

void EnterPasswordPanel::focusField()
{
    const bool isUserNext = mode == userOnly || (mode == userAndPassword && usernameField.isEmpty());
    auto& field = isUserNext ? usernameField : passwordField;
    if (! field.isShowing())
        return;
    // Selects the text here, too, because TarvTextEditor keeps the old selection if the field has lost the
    // focus to another program before.
    field.selectAll();
    field.grabKeyboardFocus();
}

void EnterPasswordPanel::update()
{
    const bool asksUser = mode != passwordOnly, asksPassword = mode != userOnly;
    usernameLabel.setVisible (asksUser);
    usernameField.setVisible (asksUser);
    passwordLabel.setVisible (asksPassword);
    passwordField.setVisible (asksPassword);
    okButton.setEnabled ((! asksUser || ! usernameField.isEmpty())
                         && (! asksPassword || ! passwordField.isEmpty()));
}

void EnterPasswordPanel::layoutContent()
{
    const int width = std::min (getWidth() - 2 * margin, widest);
    if (width <= 0)
        return;

    // An empty message still takes up space.
    message.setBounds (margin, margin, width, 20);
    message.fitHeight();
    int y = message.getBottom() + gap;
    const auto placeField = [&] (TarvLabel& label, TarvTextEditor& field)
    {
        if (! field.isVisible())
            return;
        label.setBounds (margin, y, width, static_cast<int> (label.getFont().getHeight()) + 2);
        field.setBounds (margin, label.getBottom(), width, fieldHeight);
        y = field.getBottom() + gap;
    };
    placeField (usernameLabel, usernameField);
    placeField (passwordLabel, passwordField);

    const int buttonWidth = (width - gap) / 2;
    okButton.setBounds (margin, y, buttonWidth, buttonHeight);
    cancelButton.setBounds (margin + width - buttonWidth, y, buttonWidth, buttonHeight);
    setSize (getWidth(), y + 2 * buttonHeight);
}

void EnterPasswordPanel::paintBackground (juce::Graphics& g, juce::Colour colour)
{
    SolidComponent::paintBackground (g, colour);
    g.setColour (colour.contrasting (0.4f));
    const auto frame = getLocalBounds().withTrimmedBottom (gap).reduced (gap, 0).toFloat();
    g.drawRoundedRectangle (frame.reduced (1), 10, 2);
}
