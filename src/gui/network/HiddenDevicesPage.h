#pragma once

#include "gui/network/RowStack.h"
#include "gui/toolkit/panels/SubWindowContentPanel.h"
#include "gui/toolkit/widgets/MultilineLabel.h"

class NetMIDIHostList;

// The devices that the user has hidden; there he can have them back. The rows are those of the device list.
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
