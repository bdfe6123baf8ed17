#pragma once

#include "gui/toolkit/rows/SubPanelEnumPropertyComponent.h"
#include "netmidi/peers/PeerKey.h"

#include <vector>

// Lets the user choose which protocol's row is shown for a device that speaks several. The choice takes
// effect at once.
class PreferredProtocolRow : public SubPanelEnumPropertyComponent,
                             private SubPanelEnumPropertyComponent::EnumListener
{
public:
    enum Scope
    {
        oneDevice = 603,
        allDevices = 604 // that have no choice of their own
    };

    explicit PreferredProtocolRow (Scope scope);

    // Sets the device and its protocols. The device may disappear while the user chooses.
    void setPeer (const Tr::PeerKey& newPeer, const std::vector<Tarv::BString>& protocols);

    // Shows the stored choice.
    void refresh() override;

private:
    void subPanelEnumChanged (SubPanelEnumPropertyComponent*) override;

    void offer (const std::vector<Tarv::BString>& protocols);

    Tr::PeerKey peer;
    std::vector<Tarv::BString> offered;
};
