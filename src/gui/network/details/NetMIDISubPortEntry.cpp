#include "gui/network/details/NetMIDISubPortEntry.h"

#include "gui/network/list/RowWidgets.h"
#include "gui/toolkit/look/TarvLookAndFeel.h"
#include "gui/toolkit/panels/LayoutLine.h"
#include "gui/toolkit/widgets/ToggleButtonOnOffSlider.h"

#include <memory>
#include <utility>

NetMIDISubPortEntry::NetMIDISubPortEntry (const Port& shown) :
    port (shown.info),
    isOffered (shown.facts.isOffered),
    nameLabel (adopt (createStyledLabel (15, juce::Font::plain))),
    statusLabel (adopt (createStyledLabel (12, juce::Font::plain))),
    openSwitch (adopt (std::make_unique<ToggleButtonOnOffSlider>())),
    line (adopt (std::make_unique<LayoutLine>()))
{
    widthDrivenLayout = true;
    nameLabel->setText (toSingleLine (port.name), juce::dontSendNotification);
    openSwitch->setSize (openSwitch->getBestWidth (28), 28);
    openSwitch->setTitle (nameLabel->getText());
    openSwitch->onClick = [this] { onSwitch (openSwitch->getToggleState()); };
    show (lookOf (shown.facts));
}

// The row flashes when a port that was only remembered is offered again.
void NetMIDISubPortEntry::refresh (const Port& shown)
{
    if (! std::exchange (isOffered, shown.facts.isOffered) && isOffered)
        startNewAnimation();
    show (lookOf (shown.facts));
}

void NetMIDISubPortEntry::show (const SubPortLook& look)
{
    statusLabel->setText (look.text, juce::dontSendNotification);
    openSwitch->setEnabled (look.canSwitch);
    if (isDeleted())
        return;
    openSwitch->setToggleState (look.isOn, juce::dontSendNotification);
    if (look.isPending)
        openSwitch->setColour (TarvLookAndFeel::switchOnColourId, juce::Colour (0xffffa0a0));
    else
        openSwitch->removeColour (TarvLookAndFeel::switchOnColourId);
}

void NetMIDISubPortEntry::layoutContent()
{
    const int textWidth = getWidth() - openSwitch->getWidth() - 5;
    nameLabel->setBounds (0, 5, textWidth, nameLabel->getHeight());
    statusLabel->setBounds (0, nameLabel->getBottom(), textWidth, statusLabel->getHeight());
    const int textBottom = statusLabel->getBottom();
    openSwitch->setTopRightPosition (getWidth(), (textBottom + 5 - openSwitch->getHeight()) / 2);
    line->setBounds (0, textBottom + 5, getWidth(), line->getHeight());
    setSize (getWidth(), line->getBottom());
}
