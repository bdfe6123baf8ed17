#include "gui/toolkit/stack/ScrollableSubWindowContent.h"

#include "gui/toolkit/panels/TarvVerticalScrollbox.h"

ScrollableSubWindowContent::ScrollableSubWindowContent (ScrollableSubWindowContentPanel* scrolledPanel) :
    ToolbarSubWindowContent (
        std::make_unique<TarvVerticalScrollbox> (std::unique_ptr<juce::Component> (scrolledPanel)),
        scrolledPanel->getName()),
    panel (scrolledPanel)
{
    setComponentID (panel->getComponentID());
    noTopBarAccessory = panel->noTopBarAccessory;
    panel->ownerContent = this;
    panel->addComponentListener (this);
    panel->attachedToSubWindow();
}

ScrollableSubWindowContent::~ScrollableSubWindowContent()
{
    if (panel != nullptr)
        panel->removeComponentListener (this);
}

void ScrollableSubWindowContent::subWindowShown()
{
    if (panel != nullptr)
        panel->subWindowShown();
}

void ScrollableSubWindowContent::subWindowSettled()
{
    if (panel == nullptr || ! panel->isVisible())
        setVisible (false);
    else
        panel->subWindowSettled();
}

void ScrollableSubWindowContent::componentBeingDeleted (juce::Component& component)
{
    if (&component == panel)
    {
        panel = nullptr;
        closeWithout (component);
    }
    else
        ToolbarSubWindowContent::componentBeingDeleted (component);
}
