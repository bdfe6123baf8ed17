#pragma once

#include "gui/toolkit/panels/TarvVerticalScrollbox.h"

// The alerts below the top bar of a page: as high as they are, but scrolled when that is too much.
class AlertsGUI : public TarvVerticalScrollbox
{
public:
    AlertsGUI();
    ~AlertsGUI() override;

    // The page on which it stands may have to leave out others now.
    void pageIdChanged();

private:
    // A scroll box listens to its content already, for itself.
    struct HeightListener : juce::ComponentListener
    {
        explicit HeightListener (AlertsGUI& view) : owner (view) {}

        void componentMovedOrResized (juce::Component& panel, bool wasMoved, bool wasResized) override;

        AlertsGUI& owner;
    };

    HeightListener heightListener{ *this };
};
