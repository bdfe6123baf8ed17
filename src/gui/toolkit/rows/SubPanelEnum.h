#pragma once

#include "gui/toolkit/rows/SubPanelEnumPropertyComponent.h"
#include "gui/toolkit/stack/ToolbarSubWindowContent.h"

// The page with the choices of a row. It closes when the user clicks one.
class SubPanelEnum : public ToolbarSubWindowContent, private TarvButtonPropertyComponent::Listener
{
public:
    explicit SubPanelEnum (SubPanelEnumPropertyComponent& row);

    void lookAndFeelChanged() override;

protected:
    void createTopBar() override;

private:
    void buttonPropertyClicked (TarvButtonPropertyComponent* choice) override;

    const SafePointer<SubPanelEnumPropertyComponent> owner;
    // The ids of the choices that the page shows. The row may change its choices while the page is open.
    const juce::StringArray ids;
    SafePointer<TarvButtonPropertyComponent> selectedChoice;
};
