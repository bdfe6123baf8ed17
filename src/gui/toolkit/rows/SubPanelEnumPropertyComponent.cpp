#include "gui/toolkit/rows/SubPanelEnumPropertyComponent.h"

#include "gui/toolkit/rows/SubPanelEnum.h"
#include "gui/toolkit/stack/RootWindowController.h"

SubPanelEnumPropertyComponent::SubPanelEnumPropertyComponent (const juce::String& name, int id,
                                                              RootWindowController* controller,
                                                              EnumListener* listener) :
    SubPanelPropertyComponent (name, this, id),
    enumListener (listener),
    rootWindowController (controller)
{
}

int SubPanelEnumPropertyComponent::addChoice (const juce::String& text, const juce::String& id)
{
    const auto& key = id.isEmpty() ? text : id;
    if (const int existing = indexOfId (key); existing >= 0)
        return existing;
    displayTexts.add (text);
    ids.add (key);
    return ids.size() - 1;
}

void SubPanelEnumPropertyComponent::clearChoices()
{
    displayTexts.clear();
    ids.clear();
    selectedIndex = -1;
}

void SubPanelEnumPropertyComponent::setSelectedIndex (int index)
{
    selectedIndex = juce::isPositiveAndBelow (index, ids.size()) ? index : -1;
    if (showSelectionAsValue)
        setValueText (displayTexts[selectedIndex]);
}

void SubPanelEnumPropertyComponent::buttonPropertyClicked (TarvButtonPropertyComponent*)
{
    if (rootWindowController != nullptr)
        rootWindowController->pushSubWindow (new SubPanelEnum (*this));
}
