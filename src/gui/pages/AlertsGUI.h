#pragma once

#include "gui/toolkit/panels/TarvVerticalScrollbox.h"

// Shows the alerts below the top bar of a page. This view is as high as its alerts, up to a limit. If they
// need more space, it scrolls.
class AlertsGUI : public TarvVerticalScrollbox
{
public:
    AlertsGUI();
    ~AlertsGUI() override;

    // Call this when the id of the page has changed, because the id decides which alerts are shown.
    void pageIdChanged();

private:
    // Adapts the height of the view to its content. This is a separate object, because juce::Viewport uses
    // componentMovedOrResized() for itself.
    struct HeightListener : juce::ComponentListener
    {
        explicit HeightListener (AlertsGUI& view) : owner (view) {}

        void componentMovedOrResized (juce::Component& panel, bool wasMoved, bool wasResized) override;

        AlertsGUI& owner;
    };

    HeightListener heightListener{ *this };
};
