#pragma once

#include "gui/pages/MIDIListPanel.h"
#include "gui/toolkit/panels/SubWindowContentPanel.h"
#include "gui/toolkit/stack/TopBarPanel.h"
#include "gui/toolkit/widgets/TarvLabel.h"

// The page "Assign MIDI Alias". The user selects the port that an alias stands for.
class MIDIAliasEditPanel : public ScrollableSubWindowContentPanel,
                           private TopBarPanel::Listener,
                           private MIDIListPanel::Listener
{
public:
    explicit MIDIAliasEditPanel (Tr::MIDIAlias& editedAlias);
    ~MIDIAliasEditPanel() override;

    void attachedToSubWindow() override;
    void subWindowShown() override;
    void parentSizeChanged() override;

private:
    void assign();
    void assignOtherDirection (Tr::MIDIAlias& port) const;
    void layoutContent() override;
    void topBarButtonClicked (int index, juce::Button* button) override;

    void itemChosen (MIDIListPanel*, Tr::MIDIAlias*) override { assign(); }

    Tr::MIDIAlias& alias;
    TarvLabel header;
    const Tarv::BString shownDevice; // the device of the alias when the page opened
    MIDIListPanel list;
    SafePointer<TopBarPanel> topBar;
};
