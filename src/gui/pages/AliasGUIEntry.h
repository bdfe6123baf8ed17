#pragma once

#include "gui/pages/AliasRowState.h"
#include "gui/toolkit/panels/ComponentWithNewOrDeletedAnimations.h"
#include "gui/toolkit/panels/LayoutLine.h"
#include "gui/toolkit/pictures/BDrawableComponent.h"
#include "gui/toolkit/widgets/Clicks.h"
#include "gui/toolkit/widgets/MultilineLabel.h"
#include "gui/toolkit/widgets/TarvLabel.h"

class MIDIAliasPanel;

// A row of the page "MIDI Ports".
class AliasGUIEntry : public ComponentWithNewOrDeletedAnimations
{
public:
    AliasGUIEntry (MIDIAliasPanel& page, const PortFacts& shownPort);

    bool shows (const PortFacts& port) const { return port.alias == facts.alias; }

    void refresh (const PortFacts& port);

    void lookAndFeelChanged() override;

    void paintOverChildren (juce::Graphics& g) override { clicks.paintRing (g); }

    bool isInput() const { return facts.isInput(); }

    bool isMissed() const { return facts.isMissed(); }

    // Sorts inputs first, then by the texts.
    static bool isBefore (const AliasGUIEntry& a, const AliasGUIEntry& b);

private:
    void showLook();
    void dimTexts();
    void layoutContent() override;
    void rowDeleteFinished() override;
    juce::Colour highlightColour() override;
    void resetBackgroundColour() override;

    MIDIAliasPanel& owner;
    PortFacts facts;
    AliasRowState state;
    Clicks clicks;

    Tarv::BDrawableComponent icon, arrow;
    MultilineLabel name, device;
    TarvLabel stateLabel;
    LayoutLine line;
};
