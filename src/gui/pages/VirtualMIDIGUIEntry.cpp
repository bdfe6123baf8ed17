/*
 * Shows one virtual port as a row with an icon, its name and, in edit mode, a delete mark.
 * refresh() takes over the port and then requests a layout, in which the name sets the height.
 */
#include "gui/pages/VirtualMIDIGUIEntry.h"

#include "foundation/juce/JuceText.h"
#include "gui/pages/RowTexts.h"
#include "gui/pages/VirtualPortTexts.h"
#include "netmidi/ports/PeerPortKeeper.h"

#include <algorithm>

VirtualMIDIGUIEntry::VirtualMIDIGUIEntry (EditableListPage& page, const Tr::VirtualPort& shownPort) :
    EditableRow (page)
{
    icon.setImageName ("icon_virtualport_light.svg");
    line.setMargins ({ 5, 0, 4, 3 });
    addAndMakeVisible (icon);
    addAndMakeVisible (name);
    addAndMakeVisible (line);
    refresh (shownPort);
}

void VirtualMIDIGUIEntry::refresh (const Tr::VirtualPort& newPort)
{
    port = newPort;
    // Asked once per refresh, so canBeDeleted() gives the answer as of the last refresh.
    isPlayedAt = Tr::PeerPortKeeper::isPlayedAt (VirtualPortTexts::nameOf (port));
    name.setText (Tarv::toJuce (VirtualPortTexts::nameOf (port)), false);
    updateLayout();
}

void VirtualMIDIGUIEntry::layoutContent()
{
    if (getWidth() <= 0)
        return;
    const int width = std::max (getWidth(), 200);
    deleteMark.setVisible (editMode && canBeDeleted());
    // Relies on the visibility set just above. At a width of 400 without the mark, `right` is 397
    // and the name gets 362, from 35 to 397.
    const int right = width - 3 - (deleteMark.isVisible() ? deleteMark.getWidth() : 0);
    const int height = heightAtWidth (name, right - 35);
    icon.setBounds (0, 0, 30, height);
    name.setBounds (35, 0, right - 35, height);
    deleteMark.setTopLeftPosition (right, (height - deleteMark.getHeight()) / 2);
    line.setBounds (0, height, width, 10);
    // Only the height is chosen here; the width stays as the row got it.
    setSize (getWidth(), line.getBottom());
}
