#pragma once

#include "gui/toolkit/panels/TarvVerticalScrollbox.h"

// The alerts below the top bar of a page. It is as high as its alerts, up to a limit. Beyond that, it
// scrolls.
class AlertsGUI : public TarvVerticalScrollbox
{
public:
    AlertsGUI();
    ~AlertsGUI() override;

    // Call this when the id of the page has changed, because the id decides which alerts are shown.
    void pageIdChanged();

private:
    // A separate object, because the scroll box itself already listens to its content for another purpose.
    struct HeightListener : juce::ComponentListener
    {
        explicit HeightListener (AlertsGUI& view) : owner (view) {}

        void componentMovedOrResized (juce::Component& panel, bool wasMoved, bool wasResized) override;

        AlertsGUI& owner;
    };

    HeightListener heightListener{ *this };
};
