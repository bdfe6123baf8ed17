#include "gui/pages/AlertsGUIPanel.h"

#include "foundation/JuceText.h"
#include "gui/pages/AlertEntry.h"

#include <algorithm>
#include <utility>

AlertsGUIPanel::AlertsGUIPanel (int left, int right) :
    SolidComponent (juce::Colour (0x00ffffff)),
    leftMargin (left),
    rightMargin (right)
{
    setName ("AlertsGUIPanel");
    widthDrivenLayout = true;
    Tarv::Alerts::getInstance()->addListener (this);
    onAlertsUpdated();
}

AlertsGUIPanel::~AlertsGUIPanel()
{
    if (auto* alerts = Tarv::Alerts::getExisting())
        alerts->removeListener (this);
}

void AlertsGUIPanel::onAlertsUpdated()
{
    rebuildPending = true;
    triggerAsyncUpdate();
}

void AlertsGUIPanel::handleAsyncUpdate()
{
    SolidComponent::handleAsyncUpdate();
    if (rebuildPending.exchange (false))
        rebuild();
}

// The page gets its id after its views were made, so it is looked up each time.
juce::String AlertsGUIPanel::findPageId() const
{
    juce::String id;
    const auto* ancestor = getParentComponent();
    for (int i = 0; i < 5 && ancestor != nullptr; ++i, ancestor = ancestor->getParentComponent())
    {
        id = ancestor->getComponentID();
        if (juce::CharacterFunctions::isDigit (id[0]))
            break;
    }
    return id;
}

// A box whose alert is the same as before stays: somebody may be about to click on it.
void AlertsGUIPanel::rebuild()
{
    auto old = std::exchange (entries, {});
    if (const auto* registry = Tarv::Alerts::getExisting())
        for (const auto& alert :
             AlertLayout::listForPage (registry->getAlerts(), Tarv::fromJuce (findPageId())))
        {
            const auto same = std::find_if (old.begin(), old.end(),
                                            [&] (const auto& entry)
                                            { return entry != nullptr && entry->getAlert().equals (alert); });
            if (same != old.end())
                entries.push_back (std::move (*same));
            else
                addAndMakeVisible (*entries.emplace_back (std::make_unique<AlertEntry> (alert)));
        }
    updateLayout();
}

void AlertsGUIPanel::layoutContent()
{
    int y = 0;
    for (const auto& entry : entries)
    {
        entry->setNeighbours ({ entry != entries.front(), entry != entries.back() });
        entry->setBounds (leftMargin, y, getWidth() - leftMargin - rightMargin, entry->getHeight());
        y += entry->getHeight();
    }
    setSize (getWidth(), y);
}
