#pragma once

#include "gui/network/details/SubPortRowState.h"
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
    struct Port
    {
        QTMNP_SubPort_Info info;
        SubPortFacts facts;
    };

    explicit NetMIDISubPortEntry (const Port& shown);

    const QTMNP_SubPort_Info port;

    bool shows (const Port& other) const { return port.equals (other.info); }

    void refresh (const Port& shown);

    std::function<void (bool isOn)> onSwitch; // called when the user moves the switch
    // Called when the row has faded away. Delete the row later, because this runs inside it.
    std::function<void()> onGone;

private:
    void show (const SubPortLook& look);
    void layoutContent() override;

    void rowDeleteStarted() override { show (lookOf ({ true, isOffered, false, {} })); }

    void rowDeleteFinished() override { onGone(); }

    bool isOffered;
    TarvLabel *nameLabel, *statusLabel;
    ToggleButtonOnOffSlider* openSwitch;
    LayoutLine* line;
};
