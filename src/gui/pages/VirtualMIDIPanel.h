#pragma once

#include "gui/pages/EditableListPage.h"
#include "gui/pages/VirtualMIDIAddPanel.h"
#include "gui/pages/VirtualMIDIGUIEntry.h"
#include "gui/toolkit/panels/RowList.h"
#include "midi/ports/MidiDeviceListListener.h"

// The page "Virtual MIDI Ports". It lists all ports that this program offers to other programs. The user can
// add and delete them.
class VirtualMIDIPanel : public EditableListPage,
                         private VirtualMIDIAddPanelListener,
                         private Tr::MidiDeviceListListener
{
public:
    VirtualMIDIPanel();
    ~VirtualMIDIPanel() override;

private:
    void rebuildList() override;
    void forEachRow (const std::function<void (EditableRow&)>& function) override;
    int placeRows (int width) override;
    juce::String getEmptyText() const override;
    void addClicked() override;
    void deleteMarked() override;
    void deleteNow();

    void addCancelled() override { closeSubPage(); }

    void portAdded (const Tarv::BString& name) override;

    void listChanged() override { changes.request(); } // called on any thread

    RowList<VirtualMIDIGUIEntry> rows{ getRowParent() };
    std::vector<Tr::VirtualPort> toDelete;
    DelayedRebuild deletion{ [this] { deleteNow(); }, 50, DelayedRebuild::Delay::runsOn };
    juce::String midiTrouble;
};
