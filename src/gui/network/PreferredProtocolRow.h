#pragma once

#include "gui/toolkit/rows/SubPanelEnumPropertyComponent.h"
#include "netmidi/PeerKey.h"

#include <vector>

// Which protocol stands for a device that speaks several. The choice counts at once.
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

    // Whose device it is, and what he speaks. He may leave while the user chooses.
    void setPeer (const Tr::PeerKey& newPeer, const std::vector<Tarv::BString>& protocols);

    // Shows what the settings hold.
    void refresh() override;

private:
    void subPanelEnumChanged (SubPanelEnumPropertyComponent*) override;

    void offer (const std::vector<Tarv::BString>& protocols);

    Tr::PeerKey peer;
    std::vector<Tarv::BString> offered;
};
