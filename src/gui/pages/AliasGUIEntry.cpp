#include "gui/pages/AliasGUIEntry.h"

#include "foundation/BStringList.h"
#include "foundation/juce/JuceText.h"
#include "gui/pages/MIDIAliasPanel.h"
#include "gui/pages/RowTexts.h"
#include "gui/toolkit/look/TarvLookAndFeel.h"

#include <algorithm>

static constexpr int iconSize = 30;

AliasGUIEntry::AliasGUIEntry (MIDIAliasPanel& page, const PortFacts& shownPort) :
    owner (page),
    facts (shownPort),
    state (shownPort),
    clicks (*this, [this] { owner.openEditor (facts.alias); })
{
    clicks.onLook = [this] { showLook(); };
    widthDrivenLayout = true;
    arrow.setImageName ("router_arrow_light.svg");
    arrow.setOpacity (0.6f);
    stateLabel.setBorderSize ({});
    stateLabel.setFont (name.getFont()); // the same font, so that both are on one line
    stateLabel.setMinimumHorizontalScale (1);
    line.setMargins ({ 5, 10, 4, 3 });
    for (auto* child : std::initializer_list<juce::Component*>{ &icon, &name, &device, &stateLabel, &line })
        addAndMakeVisible (child);
    addChildComponent (arrow);
    setSize (0, 40);
    refresh (shownPort);
    dimTexts();
}

void AliasGUIEntry::refresh (const PortFacts& port)
{
    const bool wasDimmed = state.isDimmed;
    facts = port;
    state = AliasRowState (port);

    const auto shownTexts = name.getText() + device.getText();
    icon.setImageName (state.icon);
    name.setText (Tarv::toJuce (state.name), false);
    device.setText (Tarv::toJuce (state.device), false);
    stateLabel.setText (state.state, juce::dontSendNotification);
    clicks.setActive (state.isClickable);
    if (state.isDimmed != wasDimmed)
        dimTexts();
    resetBackgroundColour();
    arrow.setVisible (state.isAlias);
    device.setVisible (state.isAlias);
    if (shownTexts != name.getText() + device.getText())
        updateLayout();
}

void AliasGUIEntry::lookAndFeelChanged()
{
    dimTexts();
    resetBackgroundColour();
}

void AliasGUIEntry::dimTexts()
{
    setDimmed (name, state.isDimmed, 0.2f);
    setDimmed (device, state.isDimmed, 0.2f);
    setDimmed (stateLabel, state.isDimmed, 0.2f);
}

bool AliasGUIEntry::isBefore (const AliasGUIEntry& a, const AliasGUIEntry& b)
{
    if (a.isInput() != b.isInput())
        return a.isInput();
    const int order = Tarv::BStringList::compareIgnoreCase (a.state.name, b.state.name);
    return order != 0 ? order < 0 : Tarv::BStringList::compareIgnoreCase (a.state.device, b.state.device) < 0;
}

//==============================================================================
juce::Colour AliasGUIEntry::highlightColour()
{
    switch (state.background)
    {
        case AliasRowState::invalid:
            return juce::Colour (TarvLookAndFeel::isDarkLook() ? 0xff505050 : 0xffe0e0e0);
        case AliasRowState::alarming:
            return juce::Colour (0xffff3030);
        case AliasRowState::normal:
            break;
    }
    return TarvLookAndFeel::getWindowBackground();
}

void AliasGUIEntry::resetBackgroundColour()
{
    if (state.background == AliasRowState::normal)
    {
        ComponentWithNewOrDeletedAnimations::resetBackgroundColour();
        return;
    }
    setColour (TarvLookAndFeel::backgroundColourId, highlightColour());
    repaint();
}

void AliasGUIEntry::showLook()
{
    if (! clicks.isOver())
        return resetBackgroundColour();
    const bool keepsColour = state.isUnassigned || state.background == AliasRowState::invalid;
    const auto base = keepsColour ? highlightColour() : TarvLookAndFeel::getWindowBackground();
    setColour (TarvLookAndFeel::backgroundColourId, base.contrasting (0.1f));
    repaint();
}

void AliasGUIEntry::rowDeleteFinished()
{
    owner.requestLayout();
}

void AliasGUIEntry::layoutContent()
{
    if (getWidth() <= 0)
        return;
    const int width = std::max (getWidth(), 200);
    const int left = iconSize + 13;
    const int room = width - 83 - left - (state.isAlias ? 30 : 0);
    const int nameWidth = state.isAlias ? room / 2 : room;

    int height = heightAtWidth (name, nameWidth);
    if (state.isAlias)
        height = std::max (height, heightAtWidth (device, room - nameWidth));
    icon.setBounds (10, 0, iconSize, height);
    name.setBounds (left, 0, nameWidth, height);
    arrow.setBounds (left + nameWidth, 0, 30, height);
    device.setBounds (left + nameWidth + 30, 0, room - nameWidth, height);
    stateLabel.setBounds (width - 83, 0, 80, height);
    line.setBounds (0, height, width, 10);
    setSize (getWidth(), line.getBottom());
}
