#include "gui/network/settings/PreferredProtocolRow.h"

#include "foundation/juce/JuceText.h"
#include "gui/network/list/ProtocolChoice.h"
#include "netmidi/peers/NetworkProtocol.h"

#include <algorithm>

PreferredProtocolRow::PreferredProtocolRow (Scope scope) :
    SubPanelEnumPropertyComponent ({}, scope, nullptr, this)
{
    subPanelTitle = "Select Preferred Protocol";
    description =
        scope == oneDevice
            ? "If this device speaks several protocols, choose one of them here. With \"Default\", it uses "
              "the one from the Network Settings."
            : "If a device speaks several protocols, it is listed with the one that you choose here. With "
              "\"All\", the list has a row for each protocol. You can choose another one for a single device "
              "on its own page.";
    showSelectionAsValue = false; // because the row's name contains the choice
    beginAtLeftEdge();
    if (scope == allDevices)
    {
        std::vector<Tarv::BString> all;
        for (const auto& protocol : Tr::networkProtocols)
            all.emplace_back (protocol.id);
        offer (all);
    }
    setSize (100, getPreferredHeight() + 2);
}

void PreferredProtocolRow::setPeer (const Tr::PeerKey& newPeer, const std::vector<Tarv::BString>& protocols)
{
    peer = newPeer;
    if (offered != protocols)
    {
        clearChoices();
        addChoice ("Default", "default");
        offer (protocols);
    }
    refresh();
}

void PreferredProtocolRow::offer (const std::vector<Tarv::BString>& protocols)
{
    offered = protocols;
    for (const auto& protocol : Tr::networkProtocols)
        if (protocol.isPreferable
            && std::find (protocols.begin(), protocols.end(), protocol.id) != protocols.end())
            addChoice (protocol.name, protocol.id);
    addChoice ("All", "all");
}

static juce::String nameOf (const Tarv::BString& choice)
{
    const auto name = Tr::protocolDisplayName (choice);
    return name.isEmpty() ? "All" : Tarv::toJuce (name);
}

void PreferredProtocolRow::refresh()
{
    const auto choice = getProtocolChoice (peer);
    setSelectedIndex (indexOfId (Tarv::toJuce (choice)));
    setNameAndRepaint (*this, "Preferred Protocol: "
                                  + (choice == "default" ? "Default (" + nameOf (getProtocolChoice ({})) + ")"
                                                         : nameOf (choice)));
}

void PreferredProtocolRow::subPanelEnumChanged (SubPanelEnumPropertyComponent*)
{
    chooseProtocol (peer, Tarv::fromJuce (getSelectedId()));
    refresh();
}
