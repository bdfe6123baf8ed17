#pragma once

#include "gui/toolkit/rows/TarvPropertyComponentBaseFullWidth.h"
#include "gui/toolkit/widgets/TarvComboBox.h"

#include <array>

// A row with a drop-down list of up to three choices.
class TarvEnumPropertyComponent : public TarvPropertyComponentBaseFullWidth, private juce::ComboBox::Listener
{
public:
    class Listener
    {
    public:
        virtual ~Listener() = default;
        virtual void enumPropertyChanged (TarvEnumPropertyComponent* row, int selectedIndex, int rowId) = 0;
    };

    // An empty text is left out. Its index isn't used for another choice.
    TarvEnumPropertyComponent (const std::array<juce::String, 3>& items, int selectedIndex,
                               Listener* rowListener);

    // The listener isn't called.
    void setSelectedIndex (int index) { comboBox.setSelectedId (index + 1, juce::dontSendNotification); }

private:
    void comboBoxChanged (juce::ComboBox*) override;

    Listener* const listener;
    TarvComboBox comboBox;
};
