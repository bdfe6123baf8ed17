#pragma once

#include "gui/network/SubPortRowState.h"
#include "gui/toolkit/panels/ComponentWithNewOrDeletedAnimations.h"
#include "qtmnp/wire/QTMNP_SubPort_Info.h"

#include <functional>

class LayoutLine;
class TarvLabel;
class ToggleButtonOnOffSlider;

// A Direct MIDI port of a peer, with a switch that opens it here.
class NetMIDISubPortEntry : public ComponentWithNewOrDeletedAnimations
{
public:
    explicit NetMIDISubPortEntry (const QTMNP_SubPort_Info& shownPort);

    const QTMNP_SubPort_Info port;
    bool isOffered = false; // Else it is only remembered.

    void show (const SubPortLook& look);

    std::function<void (bool isOn)> onSwitch; // by the user
    std::function<void()> onGone;             // It has faded away: delete it soon.

private:
    void layoutContent() override;

    void rowDeleteFinished() override { onGone(); }

    TarvLabel *nameLabel, *statusLabel;
    ToggleButtonOnOffSlider* openSwitch;
    LayoutLine* line;
};
