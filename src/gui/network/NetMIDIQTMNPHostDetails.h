#pragma once

#include "gui/network/ConnectionDetailsPage.h"
#include "gui/network/NetMIDISubPortEntry.h"
#include "gui/network/PeerPortWatch.h"
#include "gui/toolkit/panels/RowList.h"
#include "qtmnp/hub/ConnectionListing.h"

class NetMIDIQTMNPEntry;

// The page of a peer of the own protocol, with his Direct MIDI ports: those that he offers, and those that
// were open here and come back with him.
class NetMIDIQTMNPHostDetails : public ConnectionDetailsPage
{
public:
    explicit NetMIDIQTMNPHostDetails (NetMIDIQTMNPEntry& shownEntry);

private:
    using Port = NetMIDISubPortEntry::Port;

    const Tr::NetMidiConnectionInfo& getInfo() const; // The row is there.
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
    bool isComplete = false; // No list was on its way when the ports were last shown: what is new flashes.
    PeerPortWatch watch;     // The last one: it calls the page.
};
