#pragma once

#include "foundation/BString.h"
#include "gui/toolkit/stack/SubWindowContent.h"
#include "gui/toolkit/stack/TopBarPanel.h"
#include "gui/toolkit/widgets/TarvTextEditor.h"

// Each of these functions must close the page.
class VirtualMIDIAddPanelListener
{
public:
    virtual ~VirtualMIDIAddPanelListener() = default;
    virtual void addCancelled() = 0;
    virtual void portAdded (const Tarv::BString& name) = 0;
};

// The page "Add Virtual MIDI Port". It stays open if the name can't be used.
class VirtualMIDIAddPanel : public SubWindowContent,
                            private TopBarPanel::Listener,
                            private juce::TextEditor::Listener
{
public:
    // The listener must outlive the page.
    explicit VirtualMIDIAddPanel (VirtualMIDIAddPanelListener& pageListener);
    ~VirtualMIDIAddPanel() override;

    void subWindowShown() override;
    void rootWindowControllerChanged() override;

private:
    void add();
    void updateAddButton();
    void layoutContent() override;

    void topBarHeightChanged (TopBarPanel*) override { updateLayout(); }

    void topBarButtonClicked (int index, juce::Button* button) override;

    void textEditorTextChanged (juce::TextEditor&) override { updateAddButton(); }

    void textEditorReturnKeyPressed (juce::TextEditor&) override { add(); }

    VirtualMIDIAddPanelListener& listener;
    TopBarPanel topBar{ "Add Virtual MIDI Port", this };
    juce::Label prompt{ {}, "Name of new virtual MIDI port:" };
    TarvTextEditor nameEditor;
    juce::Label tooLong{ {}, "This name is too long." };
};
