#pragma once

#include "gui/network/list/RowStack.h"
#include "gui/toolkit/panels/SubWindowContentPanel.h"
#include "gui/toolkit/widgets/MultilineLabel.h"

class NetMIDIHostList;

// Lists the devices that the user has hidden, so that he can show them again. The page has no rows of its
// own. It shows the hidden rows of the device list.
class HiddenDevicesPage : public ScrollableSubWindowContentPanel
{
public:
    explicit HiddenDevicesPage (NetMIDIHostList& deviceList);

    void subWindowShown() override { requestLayout(); }

private:
    void layoutContent() override;

    const SafePointer<NetMIDIHostList> list;
    RowStack rows{ *this };
    MultilineLabel hint;
};
