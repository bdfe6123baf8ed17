#pragma once

#include "foundation/Alerts.h"
#include "gui/toolkit/panels/SolidComponent.h"

#include <atomic>
#include <memory>
#include <vector>

class AlertEntry;

// All alerts below each other, the newest at the top. It sets its own height, 0 without alerts. On a page it
// leaves out those that don't belong there.
class AlertsGUIPanel : public SolidComponent, private Tarv::Alerts::Listener
{
public:
    // With so much room beside the boxes.
    explicit AlertsGUIPanel (int left = 0, int right = 0);
    ~AlertsGUIPanel() override;

private:
    void onAlertsUpdated() override; // on the thread of the alerts
    void handleAsyncUpdate() override;
    void rebuild();
    juce::String findPageId() const;
    void layoutContent() override;

    const int leftMargin, rightMargin;
    std::vector<std::unique_ptr<AlertEntry>> entries;
    std::atomic<bool> rebuildPending{ false };
};
