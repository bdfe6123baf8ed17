#include "gui/toolkit/boxes/BoxWindow.h"

#include "gui/toolkit/boxes/BoxRules.h"
#include "gui/toolkit/look/DesktopWindows.h"
#include "gui/toolkit/widgets/KeyboardOrder.h"
#include "platform/display.h"
#include "platform/keyboard.h"

#include <algorithm>
#include <cmath>

static const char* const passwordField = "password";

// Filters the presses of a button. JUCE creates the buttons of the box, and these don't call
// Clicks::acceptPress().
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
    void mouseDown (const juce::MouseEvent& event) override { isMeant = clicks.acceptPress (event); }

    void mouseUp (const juce::MouseEvent&) override { isMeant = true; } // so that keys work

    juce::Button& button;
    Clicks clicks;
    bool isMeant = true;
};

BoxWindow::BoxWindow (const BAlertWindowInfo& description) :
    juce::AlertWindow (boxRules::titleToShow (description.title), {}, description.icon,
                       juce::TopLevelWindow::getActiveTopLevelWindow())
{
    message.setInterceptsMouseClicks (false, false); // so that the user can drag the box by the text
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
        // The user may look up the rest of the password elsewhere, and then go on typing where he stopped.
        field.setSelectAllWhenFocused (false);
        // JUCE gives its buttons the order 1. With the same order, the field comes first, because it is above
        // them. Otherwise a button would get the keys, and treat letters as shortcuts.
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
        checkBox->setName ({}); // otherwise JUCE would draw the name above the check box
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

// Returns a visible window as the owner of the box, because a box would be hidden together with a hidden
// owner.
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
    // If the user works in another program, the box has no owner. Window managers raise the owner too, so it
    // would cover the other program.
    platform::makeDialog (windowIdOf (*this), platform::isUserElsewhere() ? 0 : findOwner());
    addKeyListener (this); // added after the buttons' listeners, so that it is called before them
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

// The password field gets the focus after the first 500 ms. No button has the focus before the user presses
// Tab.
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

// Replaces the text that JUCE draws, because JUCE's long lines don't fit into the box on a small screen.
void BoxWindow::fitMessage()
{
    constexpr float longestLine = 340;
    constexpr int roomForCaret = 6;
    juce::AttributedString words;
    words.append (message.getText(), message.getFont());
    juce::TextLayout lines;
    lines.createLayout (words, longestLine);
    // A longer word, for example in a path, is broken.
    const auto width = std::min (lines.getWidth(), longestLine);
    message.setSize (static_cast<int> (std::ceil (width)) + roomForCaret, 1);
    message.fitHeight();

    // JUCE makes the box a quarter wider than its widest part.
    message.setSize ((textLeft + message.getWidth() + margin) * 4 / 5 + 1, message.getHeight());
}

// Aligns the parts with the title, because JUCE places them further to the left. Also adds space below the
// buttons.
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

// While GNOME starts, JUCE may assume a higher pixel density than the monitor has. When the box moves later,
// JUCE takes its size to be half as large, and the buttons disappear. So the size is repaired.
void BoxWindow::resized()
{
    if (! hasAppeared)
        return;
    juce::MessageManager::callAsync (
        [box = juce::Component::SafePointer<BoxWindow> (this)]
        {
            // Checked in this asynchronous call, because each repair resizes the box several times.
            if (box == nullptr || box->repairs == 0 || box->getHeight() >= box->height)
                return;
            --box->repairs;
            box->lookAndFeelChanged();
        });
}
