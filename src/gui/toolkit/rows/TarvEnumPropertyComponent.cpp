#include "gui/toolkit/rows/TarvEnumPropertyComponent.h"

TarvEnumPropertyComponent::TarvEnumPropertyComponent (const std::array<juce::String, 3>& items,
                                                      int selectedIndex, Listener* rowListener) :
    TarvPropertyComponentBaseFullWidth (26, 0, {}),
    listener (rowListener)
{
    int number = 0;
    for (const auto& item : items)
        if (++number; item.isNotEmpty())
            comboBox.addItem (item, number);
    comboBox.setSelectedId (selectedIndex + 1, juce::dontSendNotification);
    addAndMakeVisible (comboBox);
    comboBox.addListener (this);
}

void TarvEnumPropertyComponent::comboBoxChanged (juce::ComboBox*)
{
    if (listener != nullptr)
        listener->enumPropertyChanged (this, comboBox.getSelectedId() - 1, rowId);
}
