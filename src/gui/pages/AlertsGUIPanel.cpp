#include "gui/pages/AlertsGUIPanel.h"

#include "foundation/juce/JuceText.h"
#include "gui/pages/AlertEntry.h"
#include "gui/toolkit/widgets/Clicks.h"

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
    requestUpdate();
}

AlertsGUIPanel::~AlertsGUIPanel()
{
    if (auto* alerts = Tarv::Alerts::getExisting())
        alerts->removeListener (this);
}

void AlertsGUIPanel::requestUpdate()
{
    hasNews = true;
    triggerAsyncUpdate();
}

void AlertsGUIPanel::handleAsyncUpdate()
{
    SolidComponent::handleAsyncUpdate();
    if (! hasNews.exchange (false))
        return;
    hideAnswered();
    timerCallback();
}

// Waits while the user is clicking or moving something. The first list and a hidden one are built at once,
// because they can't disturb him.
void AlertsGUIPanel::timerCallback()
{
    constexpr int milliseconds = 50;
    if (isBuilt && isShowing() && Clicks::isUserActive())
        return startTimer (milliseconds);
    stopTimer();
    rebuild();
}

// Looks up the id each time, because the page gets it after its views were created.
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

std::vector<Tarv::Alert> AlertsGUIPanel::getAlerts() const
{
    const auto* registry = Tarv::Alerts::getExisting();
    return registry == nullptr
               ? std::vector<Tarv::Alert>()
               : AlertLayout::listForPage (registry->getAlerts(), Tarv::fromJuce (findPageId()));
}

// Hides boxes whose alert is gone, or has other buttons now, for example because the next peer asks for a
// connection. If the same alert comes back, its box is shown again.
void AlertsGUIPanel::hideAnswered()
{
    const auto alerts = getAlerts();
    for (const auto& entry : entries)
        entry->setVisible (std::any_of (alerts.begin(), alerts.end(),
                                        [&] (const auto& alert) {
                                            return alert.id == entry->getAlert().id
                                                   && alert.buttons == entry->getAlert().buttons;
                                        }));
}

// If an alert hasn't changed, its box stays, because the user may be about to click it.
void AlertsGUIPanel::rebuild()
{
    auto old = std::exchange (entries, {});
    bool isAnyNew = false;
    for (const auto& alert : getAlerts())
    {
        const auto findOld = [&] (auto&& matches)
        {
            return std::find_if (old.begin(), old.end(),
                                 [&] (const auto& entry)
                                 { return entry != nullptr && matches (entry->getAlert()); });
        };
        isAnyNew |= findOld ([&] (const auto& shown) { return shown.id == alert.id; }) == old.end();
        const auto same = findOld ([&] (const auto& shown) { return shown.equals (alert); });
        if (same != old.end())
            entries.emplace_back (std::move (*same))->setVisible (true);
        else
            addAndMakeVisible (*entries.emplace_back (std::make_unique<AlertEntry> (alert)));
    }
    isBuilt = true;
    updateLayout();
    if (isAnyNew && onNewBox != nullptr)
        onNewBox();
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
