#pragma once

#include "gui/network/details/ConnectionDetailsPage.h"
#include "gui/network/details/NetMIDISubPortEntry.h"
#include "gui/network/details/PeerPortWatch.h"
#include "gui/toolkit/panels/RowList.h"
#include "qtmnp/hub/ConnectionListing.h"

class NetMIDIQTMNPEntry;

// The page of a peer that speaks the program's own protocol. It also lists the peer's Direct MIDI ports:
// those that the peer offers, and those that were open and will be opened again when the peer offers them.
class NetMIDIQTMNPHostDetails : public ConnectionDetailsPage
{
public:
    explicit NetMIDIQTMNPHostDetails (NetMIDIQTMNPEntry& shownEntry);

private:
    using Port = NetMIDISubPortEntry::Port;

    const Tr::NetMidiConnectionInfo& getInfo() const; // call this only while the row exists
    void updateInfo() override;
    void updateTexts();
    void updatePorts();
    std::vector<Port> collectPorts (const Tr::NetMidiIdentity& peer);
    void showPorts (const std::vector<Port>& ports, bool animated);
    void switchPort (const QTMNP_SubPort_Info& port, bool isOn);

    bool isDecided (bool accept) const override;
    void decide (bool accept, bool isOn) override;
    void rowGone() override;

    int layoutMore (int top) override;

    TarvLabel *addressLabel, *deviceLabel, *applicationLabel, *protocolLabel;
    TarvLabel *portsHeader, *portsMessage;
    RowList<NetMIDISubPortEntry> rows{ *this };
    // Whether the port list was complete at the last update. Only then new rows flash.
    bool isComplete = false;
    PeerPortWatch watch; // the last member, because its threads call the page until it is destroyed
};
