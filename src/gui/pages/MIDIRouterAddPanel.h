#pragma once

#include "gui/pages/MIDIListPanel.h"
#include "gui/toolkit/panels/LayoutLine.h"
#include "gui/toolkit/pictures/BDrawableComponent.h"
#include "gui/toolkit/stack/SubWindowContent.h"
#include "gui/toolkit/stack/TopBarPanel.h"

namespace Tr
{
class MIDIRoute;
}

// Each of these functions must close the page. `route` is null if the router has refused the route.
class MIDIRouterAddPanelListener
{
public:
    virtual ~MIDIRouterAddPanelListener() = default;
    virtual void addPanelClosed() = 0;
    virtual void routeAdded (Tr::MIDIRoute* route) = 0;
    virtual void routeChanged (Tr::MIDIRoute* route) = 0;
};

// The pages "Add Route" and "Edit Route". The user selects a source and a destination from two lists.
class MIDIRouterAddPanel : public SubWindowContent,
                           private TopBarPanel::Listener,
                           private MIDIListPanel::Listener
{
public:
    // If `editedRoute` is null, the page adds a route. The listener must outlive the page.
    MIDIRouterAddPanel (MIDIRouterAddPanelListener& pageListener, Tr::MIDIRoute* editedRoute);
    ~MIDIRouterAddPanel() override;

    void subWindowShown() override;
    void rootWindowControllerChanged() override;

private:
    void apply();
    void updateApplyButton();
    void layoutContent() override;

    void topBarHeightChanged (TopBarPanel*) override { updateLayout(); }

    void topBarButtonClicked (int index, juce::Button* button) override;

    void selectionChanged (MIDIListPanel*, Tr::MIDIAlias*) override { updateApplyButton(); }

    MIDIRouterAddPanelListener& listener;
    Tr::MIDIRoute* const route;
    TopBarPanel topBar;
    juce::Label sourceLabel{ {}, "Source" }, destinationLabel{ {}, "Destination" };
    Tarv::BDrawableComponent arrow;
    LayoutLine lineBelowLabels, lineBetweenLists;
    MIDIListPanel sources, destinations;
};
