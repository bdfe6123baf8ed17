#include "app/panel/PageList.h"
#include "app/panel/TarvNetContentPanel.h"
#include "gui/toolkit/stack/ToolbarSubWindowContent.h"

#include <algorithm>

bool TarvNetContentPanel::backButtonPressed()
{
    if (rootWindowController.isEmpty())
        return false;
    rootWindowController.popSubWindow();
    return true;
}

bool TarvNetContentPanel::keyPressed (const juce::KeyPress& key)
{
    if (key != juce::KeyPress::escapeKey)
        return false;
    backButtonPressed();
    return true;
}

void TarvNetContentPanel::openPage (int id, const Tarv::BString& argument)
{
    const auto& pages = allPages();
    const auto page =
        std::find_if (pages.begin(), pages.end(), [id] (const PageEntry& entry) { return entry.id == id; });
    if (page == pages.end())
        return BContentPanel::openPage (id, argument);

    if (! rootWindowController.isTopSubWindow (juce::String (id)))
        showPage (page->make(), id);
    doCommand (100);
}

void TarvNetContentPanel::showPage (std::unique_ptr<juce::Component> page, int id)
{
    page->setComponentID (juce::String (id));
    if (auto* scrolled = dynamic_cast<ScrollableSubWindowContentPanel*> (page.get()))
    {
        page.release();
        return rootWindowController.pushScrollablePanel (scrolled);
    }
    if (auto* whole = dynamic_cast<SubWindowContent*> (page.get()))
    {
        page.release();
        return rootWindowController.pushSubWindow (whole);
    }

    const auto* panel = dynamic_cast<SolidComponent*> (page.get());
    const bool hasNoAccessory = panel != nullptr && panel->noTopBarAccessory;
    auto wrapper = std::make_unique<ToolbarSubWindowContent> (std::move (page));
    wrapper->setComponentID (juce::String (id));
    wrapper->noTopBarAccessory = hasNoAccessory;
    rootWindowController.pushSubWindow (wrapper.release());
}
