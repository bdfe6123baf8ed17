#include "gui/toolkit/rows/SubPanelEnum.h"

#include "gui/toolkit/rows/SectionsPanel.h"
#include "gui/toolkit/rows/TarvTextPropertyComponent.h"

SubPanelEnum::SubPanelEnum (SubPanelEnumPropertyComponent& row) :
    ToolbarSubWindowContent (std::make_unique<SectionsPanel>(), row.subPanelTitle),
    owner (&row),
    ids (row.getIds())
{
    setContentInsets (SectionsPanel::getPageInsets());
    setMaximumContentWidth (400);
    setComponentID (juce::String (row.rowId));
    noTopBarAccessory = true;
}

void SubPanelEnum::createTopBar()
{
    ToolbarSubWindowContent::createTopBar();
    auto* panel = dynamic_cast<juce::PropertyPanel*> (getContent());
    if (owner == nullptr || panel == nullptr)
        return;

    juce::Array<juce::PropertyComponent*> rows;
    if (const auto& description = owner->description; description.isNotEmpty())
    {
        auto* text = new TarvTextPropertyComponent (26 + 26 * (description.length() / 80), 0, description);
        text->separatorStyle = TarvPropertyComponentBase::thinSeparator;
        rows.add (text);
    }
    const auto& choices = owner->getDisplayTexts();
    for (int i = 0; i < choices.size(); ++i)
    {
        auto* choice = new TarvButtonPropertyComponent (30, i, choices[i], this);
        if (i == owner->getSelectedIndex())
        {
            choice->boldLabel = true;
            selectedChoice = choice;
        }
        rows.add (choice);
    }
    panel->addProperties (rows);
    panel->getViewport().setScrollOnDragMode (juce::Viewport::ScrollOnDragMode::all);
    lookAndFeelChanged();
}

void SubPanelEnum::lookAndFeelChanged()
{
    constexpr auto background = juce::PropertyComponent::backgroundColourId;
    if (selectedChoice != nullptr)
        selectedChoice->setColour (background, getLookAndFeel().findColour (background).contrasting (0.1f));
}

void SubPanelEnum::buttonPropertyClicked (TarvButtonPropertyComponent* choice)
{
    const int index = owner != nullptr ? owner->indexOfId (ids[choice->rowId]) : -1;
    if (index >= 0)
    {
        if (owner->enumListener == nullptr)
            return;
        owner->setSelectedIndex (index);
        owner->enumListener->subPanelEnumChanged (owner);
    }
    setVisible (false);
}
