/*
 * Lists the virtual ports and deletes the marked ones. A change of the device list, which may be
 * reported on any thread, requests a rebuild that updates the rows from the factory's port list.
 * deleteMarked() collects ports in `toDelete`, and while this isn't empty, rebuilds and further
 * deletions are refused. Fewer than two ports are handled at once, more of them after a delay that
 * follows a dialog.
 */
#include "gui/pages/VirtualMIDIPanel.h"

#include "engine/MidiStateText.h"
#include "foundation/juce/JuceText.h"
#include "gui/pages/VirtualPortTexts.h"
#include "gui/toolkit/boxes/DialogBoxW.h"
#include "midi/ports/MidiManager.h"
#include "midi/virtual/UserPorts.h"
#include "platform/midi_ports.h"

#include <algorithm>

// The same key must be used to show the dialog and to close it.
static const char* const removingBox = "removingVirtualPorts";

static void deletePorts (const std::vector<Tr::VirtualPort>& ports)
{
    std::vector<Tarv::BString> failed;
    for (const auto& port : ports)
    {
        const auto name = VirtualPortTexts::nameOf (port);
        if (Tr::ZMIDIFactory::instance()->removePortByNumber (port.number))
        {
            // The stored name is removed only after the port itself has been removed, so a failed
            // deletion leaves the stored list unchanged.
            auto names = Tr::UserPorts::read();
            // Two ports can have the same name, for example an input and an output. A failed name
            // is therefore reported only once.
            if (names.list.remove (name))
                Tr::UserPorts::write (names);
        }
        else if (std::find (failed.begin(), failed.end(), name) == failed.end())
            failed.push_back (name);
    }
    // Closed before an error is shown, so that the message about the removal doesn't stay open
    // beside it.
    DialogBoxW::closeDialogs (removingBox);
    if (! failed.empty())
        DialogBoxW::showError (VirtualPortTexts::textForFailed (failed));
}

VirtualMIDIPanel::VirtualMIDIPanel() : EditableListPage ("Virtual MIDI Ports")
{
    setComponentID ("510");
    Tr::MidiManager::instance()->listListeners.add (this);
}

VirtualMIDIPanel::~VirtualMIDIPanel()
{
    // The manager may be gone already, in which case there is no list to leave.
    if (auto* manager = Tr::MidiManager::getExisting())
        manager->listListeners.remove (this);
    if (! toDelete.empty())
        deletePorts (toDelete); // the page has closed before the delayed deletion
}

void VirtualMIDIPanel::rebuildList()
{
    // The rows stay as they are until the waiting deletion is done. deleteNow() then rebuilds the
    // list.
    if (! toDelete.empty())
        return;
    rows.update (
        Tr::ZMIDIFactory::instance()->listPorts(), ! refreshing,
        [this] (const Tr::VirtualPort& port) { return std::make_unique<VirtualMIDIGUIEntry> (*this, port); },
        [] (const VirtualMIDIGUIEntry& a, const VirtualMIDIGUIEntry& b)
        { return VirtualPortTexts::isBefore (a.getPort(), b.getPort()); });
    // Read at each rebuild, so that the text for an empty list follows the current MIDI state.
    midiTrouble = Tarv::toJuce (Tr::getTextOf (platform::midiState()));
    refreshing = false;
    requestLayout();
}

void VirtualMIDIPanel::forEachRow (const std::function<void (EditableRow&)>& function)
{
    for (const auto& row : rows.getRows())
        function (*row);
}

int VirtualMIDIPanel::placeRows (int width)
{
    rows.dropGone();
    return rows.stack (0, width);
}

juce::String VirtualMIDIPanel::getEmptyText() const
{
    // A MIDI problem comes first, since it can explain why the list is empty.
    return midiTrouble.isNotEmpty() ? midiTrouble
           : refreshing             ? "Refreshing virtual ports..."
                                    : "No virtual ports. Use the + button to add a virtual port.";
}

void VirtualMIDIPanel::addClicked()
{
    openSubPage (std::unique_ptr<SubWindowContent> (new VirtualMIDIAddPanel (*this)));
}

// The name isn't needed, because the rebuild reads the whole port list again.
void VirtualMIDIPanel::portAdded (const Tarv::BString&)
{
    closeSubPage();
    changes.requestNow();
}

// Deleting several ports takes a while, so a dialog tells the user about it first.
void VirtualMIDIPanel::deleteMarked()
{
    // Without this check, a second call during the delay would add the same ports again.
    if (! toDelete.empty())
        return;
    for (const auto& row : rows.getRows())
        if (row->isMarked())
            toDelete.push_back (row->getPort());
    // Also taken if no row is marked. Then nothing is deleted, but the edit mode still ends.
    if (toDelete.size() < 2)
        return deleteNow();
    DialogBoxW::showInformation ("Removing " + juce::String (toDelete.size()) + " ports...", nullptr,
                                 removingBox);
    // deleteNow() must not run directly here, since the dialog needs time to appear before the
    // deletion starts.
    deletion.request();
}

void VirtualMIDIPanel::deleteNow()
{
    deletePorts (toDelete);
    // Must come before rebuildList(), which returns at once while `toDelete` has entries.
    toDelete.clear();
    setEditMode (false);
    rebuildList();
}
