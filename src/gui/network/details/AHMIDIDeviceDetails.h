#pragma once

#include "gui/network/details/EnterPasswordPanel.h"
#include "gui/network/details/NetMIDIDeviceDetails.h"
#include "gui/toolkit/widgets/TarvButton.h"

// The page of a mixer. The user can rename the mixer. A renamed mixer is stored with its address, like a
// device that the user has added by its address.
class AHMIDIDeviceDetails : public NetMIDIDeviceDetails, private EnterPasswordPanel::Listener
{
public:
    explicit AHMIDIDeviceDetails (NetMIDIDeviceEntry& shownEntry);

private:
    void updateInfo() override;
    void openForm();
    void closeForm();
    void okClicked (EnterPasswordPanel&) override;

    void cancelClicked (EnterPasswordPanel&) override { closeForm(); }

    TarvButton renameButton{ "Rename" };
    EnterPasswordPanel form{ *this, EnterPasswordPanel::userOnly };
};
