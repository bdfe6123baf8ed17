#pragma once

#include "gui/pages/EditableListPage.h"
#include "gui/toolkit/pictures/BDrawableComponent.h"
#include "gui/toolkit/widgets/MultilineLabel.h"
#include "midi/virtual/ZMIDIFactory.h"

// A row of the page "Virtual MIDI Ports".
class VirtualMIDIGUIEntry : public EditableRow
{
public:
    VirtualMIDIGUIEntry (EditableListPage& page, const Tr::VirtualPort& shownPort);

    const Tr::VirtualPort& getPort() const { return port; }

    bool shows (const Tr::VirtualPort& other) const { return other.number == port.number; }

    void refresh (const Tr::VirtualPort& newPort);

    // Returns false while a peer uses the port, because otherwise the peer would stay connected without a
    // port.
    bool canBeDeleted() const override { return ! isPlayedAt; }

private:
    void layoutContent() override;

    Tr::VirtualPort port;
    bool isPlayedAt = false;
    Tarv::BDrawableComponent icon;
    MultilineLabel name;
    LayoutLine line;
};
