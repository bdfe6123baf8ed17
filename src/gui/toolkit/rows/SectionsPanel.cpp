#include "gui/toolkit/rows/SectionsPanel.h"

SectionsPanel::SectionsPanel()
{
    addMouseListener (this, true);
    getViewport().getVerticalScrollBar().setAutoHide (false); // Its room stays free: rows keep their width.
}

// JUCE itself takes clicks on the triangle, and double clicks.
void SectionsPanel::mouseUp (const juce::MouseEvent& event)
{
    const auto& title = *event.originalComponent;
    const int section = getSectionNames().indexOf (title.getName());
    if (section < 0 || title.findParentComponentOfClass<juce::PropertyComponent>() != nullptr
        || dynamic_cast<const juce::PropertyComponent*> (&title) != nullptr)
        return;
    const int height = getLookAndFeel().getPropertyPanelSectionHeaderHeight (title.getName());
    const auto place = event.getEventRelativeTo (event.originalComponent).getPosition();
    if (event.mouseWasClicked() && event.getNumberOfClicks() != 2 && place.y < height && place.x >= height)
        setSectionOpen (section, ! isSectionOpen (section));
}
