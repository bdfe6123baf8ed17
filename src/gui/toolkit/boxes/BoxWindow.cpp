#include "gui/toolkit/boxes/BoxWindow.h"

#include "gui/toolkit/boxes/BoxRules.h"
#include "gui/toolkit/look/DesktopWindows.h"
#include "gui/toolkit/widgets/KeyboardOrder.h"
#include "platform/display.h"
#include "platform/keyboard.h"

#include <algorithm>
#include <cmath>

static const char* const passwordField = "password";

// JUCE makes the buttons, which don't ask whether a press is meant.
class BoxWindow::ButtonGuard : private juce::MouseListener
{
public:
    explicit ButtonGuard (juce::Button& guarded) : button (guarded), clicks (guarded)
    {
        button.addMouseListener (this, false);
        button.onClick = [this, close = button.onClick]
        {
            if (isMeant)
                close();
        };
    }

    ~ButtonGuard() override { button.removeMouseListener (this); }

private:
    void mouseDown (const juce::MouseEvent& event) override { isMeant = clicks.isMeant (event); }

    void mouseUp (const juce::MouseEvent&) override { isMeant = true; } // for keys

    juce::Button& button;
    Clicks clicks;
    bool isMeant = true;
};

BoxWindow::BoxWindow (const BAlertWindowInfo& description) :
    juce::AlertWindow (boxRules::titleToShow (description.title), {}, description.icon,
                       juce::TopLevelWindow::getActiveTopLevelWindow())
{
    message.setInterceptsMouseClicks (false, false); // The box can be dragged by it.
    message.setWantsKeyboardFocus (false);
    message.setJustification (juce::Justification::topLeft);
    message.setFont (getLookAndFeel().getAlertWindowMessageFont());
    message.setText (description.message, false);
    fitMessage();
    addCustomComponent (&message);

    if (description.hasPasswordField)
    {
        addTextEditor (passwordField, description.result.password, "password", true);
        auto& field = *getTextEditor (passwordField);
        field.setSelectAllWhenFocused (false); // Whoever looks up the rest elsewhere types on.
        // As for the buttons, which stand below it: else these get the keys, and take letters as shortcuts.
        field.setExplicitFocusOrder (1);
    }

    std::vector<juce::String> texts;
    for (const auto& button : description.buttons)
        texts.push_back (button.text);
    const auto keys = boxRules::shortcutsFor (texts);
    for (size_t i = 0; i < keys.size(); ++i)
        addButton (texts[i], static_cast<int> (description.buttons[i].kind), keys[i].first, keys[i].second);

    for (auto* child : getChildren())
        if (auto* button = dynamic_cast<juce::TextButton*> (child))
            guards.push_back (std::make_unique<ButtonGuard> (*button));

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
    guards.clear();
    while (getNumCustomComponents() > 0)
        removeCustomComponent (0);
}

// --- The keyboard -------------------------------------------------------------------------------------

// A box of a hidden window would be hidden too.
static platform::WindowId findOwner()
{
    const auto& desktop = juce::Desktop::getInstance();
    for (int i = 0; i < desktop.getNumComponents(); ++i)
        if (const auto* window = dynamic_cast<juce::ResizableWindow*> (desktop.getComponent (i));
            window != nullptr && window->isShowing())
            return windowIdOf (*window);
    return 0;
}

void BoxWindow::appear (juce::ModalComponentManager::Callback* closed)
{
    // Window managers raise the owner too: it would come in front of what the user works in.
    platform::makeDialog (windowIdOf (*this), platform::isUserElsewhere() ? 0 : findOwner());
    addKeyListener (this); // After the buttons, and so before them.
    hasAppeared = true;
    startTimer (500);
    setVisible (true);
    platform::raiseWindow (windowIdOf (*this));
    enterModalState (true, closed, true);
}

void BoxWindow::timerCallback()
{
    stopTimer();
    if (hasKeyboardFocus (true) || ! getPeer()->isFocused())
        return;
    grabKeyboardFocus();
}

// A password can be typed at once, or nearly so. No button has the keyboard before Tab brings it there.
std::unique_ptr<juce::ComponentTraverser> BoxWindow::createKeyboardFocusTraverser()
{
    struct Order : KeyboardOrder
    {
        explicit Order (juce::Component* firstField) : field (firstField) {}

        juce::Component* getDefaultComponent (juce::Component*) override { return field; }

        juce::Component* const field;
    };

    return std::make_unique<Order> (takesKeys() ? getTextEditor (passwordField) : nullptr);
}

bool BoxWindow::keyPressed (const juce::KeyPress& key)
{
    return KeyboardOrder::keyPressed (*this, key) || AlertWindow::keyPressed (key);
}

// --- Its parts ----------------------------------------------------------------------------------------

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

static constexpr int textLeft = 81, margin = 20;

// JUCE's own text runs out of the box where a long line meets a small screen.
void BoxWindow::fitMessage()
{
    constexpr float longestLine = 340;
    constexpr int roomForCaret = 6;
    juce::AttributedString words;
    words.append (message.getText(), message.getFont());
    juce::TextLayout lines;
    lines.createLayout (words, longestLine);
    const auto width = std::min (lines.getWidth(), longestLine); // A long word, as of a path, is broken.
    message.setSize (static_cast<int> (std::ceil (width)) + roomForCaret, 1);
    message.fitHeight();

    // The box becomes a quarter wider than its widest part.
    message.setSize ((textLeft + message.getWidth() + margin) * 4 / 5 + 1, message.getHeight());
}

// Below the title, where JUCE begins them further left. Nor does it leave much room below the buttons.
void BoxWindow::alignFields()
{
    message.setBounds (textLeft, message.getY(), getWidth() - textLeft - margin, message.getHeight());
    if (checkBox != nullptr)
        checkBox->setTopLeftPosition (textLeft, checkBox->getY());
    if (auto* field = getTextEditor (passwordField))
        field->setBounds (textLeft, field->getY(), getWidth() - textLeft - margin, field->getHeight());

    int bottom = 0;
    for (const auto* child : getChildren())
        if (dynamic_cast<const juce::Button*> (child) != nullptr)
            bottom = std::max (bottom, child->getBottom());
    height = bottom + margin;
    setBounds (getBounds().withSizeKeepingCentre (getWidth(), height));
}

// While GNOME starts JUCE may take the monitor for a finer one. At the next move of the box it then finds it
// half as large, without its buttons.
void BoxWindow::resized()
{
    if (! hasAppeared)
        return;
    juce::MessageManager::callAsync (
        [box = juce::Component::SafePointer<BoxWindow> (this)]
        {
            // Here, since each repair sizes the box several times.
            if (box == nullptr || box->repairs == 0 || box->getHeight() >= box->height)
                return;
            --box->repairs;
            box->lookAndFeelChanged();
        });
}
