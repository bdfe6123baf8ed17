#pragma once

#include "gui/toolkit/boxes/BAlertWindowInfo.h"
#include "gui/toolkit/widgets/Clicks.h"
#include "gui/toolkit/widgets/MultilineLabel.h"
#include "gui/toolkit/widgets/TarvCheckBox.h"

// The window of one box: text, fields and buttons below each other. Message thread only.
//
// It may come at any moment, while its user types or clicks: the first half second counts for neither.
class BoxWindow : public juce::AlertWindow, private juce::KeyListener, private juce::Timer
{
public:
    explicit BoxWindow (const BAlertWindowInfo& description);
    ~BoxWindow() override;

    // In front of all windows. It has the keyboard, unless somebody works in another program.
    void appear (juce::ModalComponentManager::Callback* closed);

    // The first moment is over.
    bool takesKeys() const { return hasAppeared && ! isTimerRunning(); }

    // What it holds now: the state of its check box and the password.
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
    int height = 0;  // for all that it holds
    int repairs = 3; // of its size: some desktops insist on theirs
};
