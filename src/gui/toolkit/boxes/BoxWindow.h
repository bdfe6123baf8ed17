#pragma once

#include "gui/toolkit/boxes/BAlertWindowInfo.h"
#include "gui/toolkit/widgets/Clicks.h"
#include "gui/toolkit/widgets/MultilineLabel.h"
#include "gui/toolkit/widgets/TarvCheckBox.h"

// The window of a dialog box, with text, fields and buttons below each other. Message thread only.
//
// It may appear while the user is typing or clicking something else. So it ignores keys and clicks for 500
// ms.
class BoxWindow : public juce::AlertWindow, private juce::KeyListener, private juce::Timer
{
public:
    explicit BoxWindow (const BAlertWindowInfo& description);
    ~BoxWindow() override;

    // Shows the box in front of all windows. It gets the keyboard focus, unless the user works in another
    // program.
    void appear (juce::ModalComponentManager::Callback* closed);

    // Returns false during the first 500 ms.
    bool takesKeys() const { return hasAppeared && ! isTimerRunning(); }

    // Copies the state of the check box and the password to `result`.
    void readFields (DialogBoxW::ReturnInfo& result) const;

    void lookAndFeelChanged() override;
    std::unique_ptr<juce::ComponentTraverser> createKeyboardFocusTraverser() override;

private:
    class ButtonGuard;

    void fitMessage();
    void alignFields();

    bool keyPressed (const juce::KeyPress& key) override;

    bool keyPressed (const juce::KeyPress&, juce::Component*) override { return ! takesKeys(); }

    using juce::AlertWindow::keyStateChanged;

    bool keyStateChanged (bool, juce::Component*) override { return ! takesKeys(); }

    void timerCallback() override;
    void resized() override;

    MultilineLabel message;
    std::unique_ptr<TarvCheckBox> checkBox;
    std::vector<std::unique_ptr<ButtonGuard>> guards;
    bool hasAppeared = false;
    int height = 0; // needed for all parts
    // How many more times the size may be corrected. There is a limit, because some desktops insist on
    // another size.
    int repairs = 3;
};
