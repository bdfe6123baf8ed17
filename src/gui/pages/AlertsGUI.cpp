#include "gui/pages/AlertsGUI.h"

#include "gui/pages/AlertsGUIPanel.h"

#include <algorithm>

static constexpr int maximumHeight = 150;

// The margins align the boxes with the buttons of the top bar, and leave space for the scroll bar.
AlertsGUI::AlertsGUI() : TarvVerticalScrollbox (std::make_unique<AlertsGUIPanel> (10, 2))
{
    setName ("AlertsGUI");
    getViewedComponent()->addComponentListener (&heightListener);
}

AlertsGUI::~AlertsGUI()
{
    getViewedComponent()->removeComponentListener (&heightListener);
}

void AlertsGUI::pageIdChanged()
{
    static_cast<AlertsGUIPanel*> (getViewedComponent())->requestUpdate();
}

void AlertsGUI::HeightListener::componentMovedOrResized (juce::Component& panel, bool, bool wasResized)
{
    if (wasResized)
        owner.setSize (owner.getWidth(), std::min (panel.getHeight(), maximumHeight));
}
