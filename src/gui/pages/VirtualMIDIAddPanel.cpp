/*
 * Asks for a name, creates a pair of virtual ports with it and adds the name to the stored user
 * ports. Each change of the text checks the name again and updates the Add button and the hint.
 * The Add button and the Return key both lead to add(), which tells the listener only after the
 * ports have been created.
 */
#include "gui/pages/VirtualMIDIAddPanel.h"

#include "foundation/juce/JuceText.h"
#include "gui/pages/VirtualPortTexts.h"
#include "gui/toolkit/boxes/DialogBoxW.h"
#include "gui/toolkit/stack/RootWindowController.h"
#include "midi/virtual/UserPorts.h"

#include <algorithm>

VirtualMIDIAddPanel::VirtualMIDIAddPanel (VirtualMIDIAddPanelListener& pageListener) :
    SubWindowContent ("Virtual MIDI Add Panel"),
    listener (pageListener)
{
    setComponentID ("511");
    topBar.showButton (TopBarPanel::backButton, "Cancel");
    topBar.showButton (TopBarPanel::rightButton, "Add");
    topBar.showSeparatorLine();
    prompt.setBorderSize ({}); // aligns the text with the field
    nameEditor.addListener (this);
    addAndMakeVisible (topBar);
    addAndMakeVisible (prompt);
    addAndMakeVisible (nameEditor);
    tooLong.setBorderSize ({});
    addChildComponent (tooLong);
    // The field is still empty, so the Add button starts disabled.
    updateAddButton();
}

VirtualMIDIAddPanel::~VirtualMIDIAddPanel()
{
    nameEditor.removeListener (this);
    topBar.removeListener (this);
}

void VirtualMIDIAddPanel::subWindowShown()
{
    // A component can take the focus only while it is showing, so this can't be done in the
    // constructor.
    nameEditor.grabKeyboardFocus();
}

void VirtualMIDIAddPanel::rootWindowControllerChanged()
{
    getRootWindowController()->topBarCreated (this, &topBar);
}

void VirtualMIDIAddPanel::updateAddButton()
{
    // usableName() returns an empty text both for blanks and for a name that is too long. The
    // second check tells them apart: three blanks only disable the button, a name of 32 bytes also
    // shows the hint.
    const bool isUsable = ! VirtualPortTexts::usableName (Tarv::fromJuce (nameEditor.getText())).isEmpty();
    topBar.ensureButton (TopBarPanel::rightButton)->setEnabled (isUsable);
    tooLong.setVisible (! isUsable && nameEditor.getText().trim().isNotEmpty());
}

void VirtualMIDIAddPanel::topBarButtonClicked (int index, juce::Button*)
{
    if (index == TopBarPanel::backButton)
        listener.addCancelled();
    else if (index == TopBarPanel::rightButton)
        add();
}

// If only one side with this name exists, the missing side is added.
void VirtualMIDIAddPanel::add()
{
    // The Return key leads here even while the Add button is disabled, so the name is checked
    // again.
    const auto name = VirtualPortTexts::usableName (Tarv::fromJuce (nameEditor.getText()));
    if (name.isEmpty())
        return;
    auto& factory = *Tr::ZMIDIFactory::instance();
    // Both errors return before anything is stored or cleared, so the user can correct the text
    // and try again.
    if (VirtualPortTexts::isTaken (factory.listPorts(), name))
        return DialogBoxW::showError (Tarv::BString::format (
            "There is a virtual MIDI port \"%s\" already. Type another name.", name.c_str()));
    if (! factory.addPortPair (name, true))
        return DialogBoxW::showError (
            Tarv::BString::format ("The virtual MIDI port \"%s\" can't be added.", name.c_str()));

    // The name is stored only once the ports exist. If it is in the list already, nothing is
    // written.
    auto names = Tr::UserPorts::read();
    if (names.list.addUnique (name))
        Tr::UserPorts::write (names);
    // The listener closes the page, so its call must stay the last step. `name` is a local copy
    // and doesn't depend on the field.
    nameEditor.clear();
    listener.portAdded (name);
}

void VirtualMIDIAddPanel::layoutContent()
{
    topBar.setBounds (0, TopBarPanel::top, getWidth(), topBar.getHeight());
    const int top = topBar.getBottom(); // the bar sets its own height
    prompt.setBounds (10, top, getWidth() - 20, 30);
    // The field is at most 250 wide and shrinks with a narrow page: at a page width of 200 it is
    // 180.
    nameEditor.setBounds (10, top + 30, std::min (250, getWidth() - 20), 30);
    tooLong.setBounds (10, nameEditor.getBottom(), getWidth() - 20, 30);
}
