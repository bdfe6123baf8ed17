#pragma once

#include "gui/pages/EditableListPage.h"
#include "gui/pages/MIDIRouterAddPanel.h"
#include "gui/pages/RouteGUIEntry.h"
#include "gui/toolkit/panels/RowList.h"
#include "midi/ports/MidiDeviceListListener.h"
#include "midi/routing/MIDIRouter.h"

// The page "MIDI Router". It lists all routes except hidden ones. The user can switch routes on and off, and
// add, change and delete them.
class MIDIRouterPanel : public EditableListPage,
                        private MIDIRouterAddPanelListener,
                        private Tr::MIDIRouter::Listener,
                        private Tr::MIDIAliasManager::Listener,
                        private Tr::MidiDeviceListListener
{
public:
    MIDIRouterPanel();
    ~MIDIRouterPanel() override;

    // If `route` is null, the page adds a new route.
    void openRouteEditor (Tr::MIDIRoute* route);

private:
    void rebuildList() override;
    void forEachRow (const std::function<void (EditableRow&)>& function) override;
    int placeRows (int width) override;
    juce::String getEmptyText() const override;

    void addClicked() override { openRouteEditor (nullptr); }

    void deleteMarked() override;

    void addPanelClosed() override { closeSubPage(); }

    void routeAdded (Tr::MIDIRoute*) override { closeSubPage(); }

    void routeChanged (Tr::MIDIRoute*) override { closeSubPage(); }

    // Called on any thread.
    void routesChanged() override { changes.request(); }

    void aliasesChanged() override { changes.request(); }

    void listChanged() override { changes.request(); }

    RowList<RouteGUIEntry> rows{ getRowParent() };
};
