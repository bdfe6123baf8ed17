#pragma once

#include "gui/pages/AliasGUIEntry.h"
#include "gui/toolkit/panels/DelayedRebuild.h"
#include "gui/toolkit/panels/RowList.h"
#include "gui/toolkit/panels/SubWindowContentPanel.h"
#include "gui/toolkit/stack/TopBarPanel.h"
#include "midi/ports/MidiDeviceListListener.h"
#include "midi/routing/MIDIAliasManager.h"

// The page "MIDI Ports". It lists the ports and aliases in use, and with "all" also the other ports. A click
// on an alias opens the page that assigns a port to it. When the page opens, it scrolls to the first port
// that is needed but absent.
class MIDIAliasPanel : public ScrollableSubWindowContentPanel,
                       private Tr::MIDIAliasManager::Listener,
                       private Tr::MidiDeviceListListener,
                       private TopBarPanel::Listener
{
public:
    MIDIAliasPanel();
    ~MIDIAliasPanel() override;

    void attachedToSubWindow() override;
    void subWindowSettled() override;

    // Does nothing while another page is on top.
    void openEditor (Tr::MIDIAlias* alias);

private:
    static bool showsAll();
    void rebuildList();
    void updateEmptyTexts();
    void updateAllButton();

    void layoutContent() override;
    void revealMissed();
    int placeSection (int y, bool isInput, TarvLabel& header, MultilineLabel& emptyText);
    void topBarButtonClicked (int index, juce::Button* button) override;

    // Called on any thread.
    void aliasesChanged() override { changes.request(); }

    void listChanged() override { changes.request(); }

    TarvLabel inputHeader{ "MIDI INPUT" }, outputHeader{ "MIDI OUTPUT" };
    MultilineLabel inputEmptyText, outputEmptyText, moreText;
    TarvLabel refreshingLabel{ "Refreshing MIDI ports..." };
    RowList<AliasGUIEntry> rows{ *this };
    SafePointer<TopBarPanel> topBar;
    // True from the opening of the page, or a click on "all", until the list is filled.
    bool refreshing = true;
    bool hasMore = false; // whether "all" would show more ports
    bool missedToReveal = true;
    DelayedRebuild changes{ [this] { rebuildList(); }, 100, DelayedRebuild::Delay::startsAnew };
};
