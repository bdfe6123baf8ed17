#include "gui/pages/MIDIRouterPanel.h"

#include "midi/ports/MidiManager.h"

MIDIRouterPanel::MIDIRouterPanel() : EditableListPage ("MIDI Router")
{
    setComponentID ("505");
    Tr::MIDIRouter::instance()->addListener (this);
    Tr::MIDIAliasManager::instance()->addListener (this);
    Tr::MidiManager::instance()->listListeners.add (this);
}

MIDIRouterPanel::~MIDIRouterPanel()
{
    if (auto* router = Tr::MIDIRouter::getExisting())
        router->removeListener (this);
    if (auto* aliases = Tr::MIDIAliasManager::getExisting())
        aliases->removeListener (this);
    if (auto* manager = Tr::MidiManager::getExisting())
        manager->listListeners.remove (this);
}

void MIDIRouterPanel::rebuildList()
{
    auto routes = collectRoutes();
    std::erase_if (routes, [] (const RouteFacts& route) { return ! RouteRowState::isListed (route); });
    rows.update (
        routes, ! refreshing,
        [this] (const RouteFacts& route) { return std::make_unique<RouteGUIEntry> (*this, route); },
        RouteGUIEntry::isBefore);
    refreshing = false;
    requestLayout();
}

void MIDIRouterPanel::forEachRow (const std::function<void (EditableRow&)>& function)
{
    for (const auto& row : rows.getRows())
        function (*row);
}

int MIDIRouterPanel::placeRows (int width)
{
    rows.dropGone();
    return rows.stack (0, width);
}

juce::String MIDIRouterPanel::getEmptyText() const
{
    return refreshing ? "Refreshing..."
                      : "There are no MIDI routes. Use the + button to add custom MIDI routes.";
}

void MIDIRouterPanel::deleteMarked()
{
    {
        const Tr::MIDIRouter::Update update; // deletes all of them in one step
        for (const auto& row : rows.getRows())
            if (row->isMarked())
                row->getRoute()->remove();
    }
    setEditMode (false);
}

void MIDIRouterPanel::openRouteEditor (Tr::MIDIRoute* route)
{
    openSubPage (std::unique_ptr<SubWindowContent> (new MIDIRouterAddPanel (*this, route)));
}
