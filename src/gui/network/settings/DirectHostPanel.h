#pragma once

#include "gui/network/settings/DirectHostProviderGUIEntry.h"
#include "gui/pages/RowTexts.h"
#include "gui/toolkit/panels/DelayedRebuild.h"
#include "gui/toolkit/panels/RowList.h"
#include "gui/toolkit/panels/SubWindowContentPanel.h"
#include "gui/toolkit/widgets/MultilineLabel.h"
#include "midi/ports/MidiDeviceListListener.h"

// The page "Network MIDI 2.0 Direct Ports". The user can offer single ports of this computer as separate
// devices.
class DirectHostPanel : public ScrollableSubWindowContentPanel,
                        private Tr::MidiDeviceListListener,
                        private Tr::M2NetDirectHostProvider::Listener
{
public:
    DirectHostPanel();
    ~DirectHostPanel() override;

    void attachedToSubWindow() override;

    void subWindowShown() override { requestRebuild(); }

    // Thread-safe.
    void requestRebuild() { changes.request(); }

private:
    void rebuild();
    void layoutContent() override;

    void listChanged() override { requestRebuild(); }

    void directHostsChanged (Tr::M2NetDirectHostProvider&) override { requestRebuild(); }

    MultilineLabel description;
    LayoutLine separatorLine;
    TarvLabel emptyLabel{ juce::String ("No MIDI ports available to select.\n") + howToGetPorts };
    RowList<DirectHostProviderGUIEntry> rows{ *this };
    bool isFilled = false;
    DelayedRebuild changes{ [this] { rebuild(); }, 200, DelayedRebuild::Delay::runsOn };
};
