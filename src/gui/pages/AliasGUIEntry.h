#pragma once

#include "gui/pages/AliasRowState.h"
#include "gui/toolkit/panels/ComponentWithNewOrDeletedAnimations.h"
#include "gui/toolkit/panels/LayoutLine.h"
#include "gui/toolkit/pictures/BDrawableComponent.h"
#include "gui/toolkit/widgets/MultilineLabel.h"
#include "gui/toolkit/widgets/TarvLabel.h"

class MIDIAliasPanel;

// A row of the page "MIDI Ports".
class AliasGUIEntry : public ComponentWithNewOrDeletedAnimations
{
public:
    AliasGUIEntry (MIDIAliasPanel& page, const PortFacts& shownPort);
    ~AliasGUIEntry() override;

    bool shows (const PortFacts& port) const { return port.alias == facts.alias; }

    void refresh (const PortFacts& port);

    void lookAndFeelChanged() override;

    bool isInput() const { return facts.isInput(); }

    // Inputs first, then by the texts.
    static bool isBefore (const AliasGUIEntry& a, const AliasGUIEntry& b);

private:
    // Hears the row's texts too, which take the mouse for themselves.
    struct ClickListener : juce::MouseListener
    {
        explicit ClickListener (AliasGUIEntry& clickedRow) : row (clickedRow) {}

        void mouseEnter (const juce::MouseEvent& event) override;
        void mouseExit (const juce::MouseEvent& event) override;
        void mouseUp (const juce::MouseEvent& event) override;

        AliasGUIEntry& row;
    };

    void setClickable (bool shouldBeClickable);
    void dimTexts();
    void layoutContent() override;
    void rowDeleteFinished() override;
    juce::Colour highlightColour() override;
    void resetBackgroundColour() override;

    MIDIAliasPanel& owner;
    PortFacts facts;
    AliasRowState state;
    bool clickable = false;
    ClickListener clickListener{ *this };

    Tarv::BDrawableComponent icon, arrow;
    MultilineLabel name, device;
    TarvLabel stateLabel;
    LayoutLine line;
};
