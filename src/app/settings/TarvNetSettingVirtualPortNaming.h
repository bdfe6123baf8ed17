#pragma once

#include "gui/toolkit/panels/SubWindowContentPanel.h"
#include "gui/toolkit/panels/TarvComponentWithSeparator.h"
#include "gui/toolkit/rows/AppSettingsBooleanPropertyComponent.h"
#include "gui/toolkit/widgets/MultilineLabel.h"

// The page "Virtual MIDI Port Settings": how long the virtual ports of other devices are kept, and their
// names. The prefix and the suffix are stored when the page closes.
class TarvNetSettingVirtualPortNaming : public ScrollableSubWindowContentPanel
{
public:
    TarvNetSettingVirtualPortNaming();
    ~TarvNetSettingVirtualPortNaming() override;

private:
    void layoutContent() override;

    AppSettingsBooleanPropertyComponent keepDisconnectedRow, keepPendingRow;
    juce::Label recommendedLabel, prefixLabel, suffixLabel;
    TarvTextEditor prefixEditor, suffixEditor;
    MultilineLabel descriptionText;
    TarvComponentWithSeparator legacySeparator{ TarvComponentWithSeparator::top };
    AppSettingsBooleanPropertyComponent legacySuffixRow;
};
