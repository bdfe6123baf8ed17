#pragma once

#include "gui/toolkit/boxes/BAlertWindowInfo.h"
#include "gui/toolkit/widgets/MultilineLabel.h"
#include "gui/toolkit/widgets/TarvCheckBox.h"

// The window of one box: text, fields and buttons below each other. Message thread only.
class BoxWindow : public juce::AlertWindow
{
public:
    explicit BoxWindow (const BAlertWindowInfo& description);
    ~BoxWindow() override;

    // What it holds now: the state of its check box and the password.
    void readFields (DialogBoxW::ReturnInfo& result) const;

    void lookAndFeelChanged() override;

private:
    void fitMessage();
    void alignFields();

    MultilineLabel message;
    std::unique_ptr<TarvCheckBox> checkBox;
};
