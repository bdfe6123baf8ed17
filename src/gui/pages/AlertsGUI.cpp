#include "gui/pages/AlertsGUI.h"

#include "gui/pages/AlertsGUIPanel.h"

#include <algorithm>

static constexpr int maximumHeight = 150;

AlertsGUI::AlertsGUI() : TarvVerticalScrollbox (std::make_unique<AlertsGUIPanel>())
{
    setName ("AlertsGUI");
    getViewedComponent()->addComponentListener (&heightListener);
}

AlertsGUI::~AlertsGUI()
{
    getViewedComponent()->removeComponentListener (&heightListener);
}

void AlertsGUI::HeightListener::componentMovedOrResized (juce::Component& panel, bool, bool wasResized)
{
    if (wasResized)
        owner.setSize (owner.getWidth(), std::min (panel.getHeight(), maximumHeight));
}
