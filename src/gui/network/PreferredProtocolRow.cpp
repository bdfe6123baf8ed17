#include "gui/network/PreferredProtocolRow.h"

#include "foundation/juce/JuceText.h"
#include "gui/network/ProtocolChoice.h"
#include "netmidi/NetworkProtocol.h"

#include <algorithm>

PreferredProtocolRow::PreferredProtocolRow (Scope scope) :
    SubPanelEnumPropertyComponent ({}, scope, nullptr, this)
{
    subPanelTitle = "Select Preferred Protocol";
    description =
        scope == oneDevice
            ? "If this remote device supports multiple protocols, you can choose a preferred protocol, or "
              "select 'Default', which will use the global preference (set in Network Settings)."
            : "If a device supports multiple protocols (like Tarv Network MIDI and Network MIDI 2.0), this "
              "application will default to the selected protocol below. With 'All', you will see multiple "
              "entries for devices with multiple protocols. This global preference here can be overridden "
              "for individual network devices.";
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
