#pragma once

#include "gui/network/ConnectionDetailsPage.h"
#include "gui/network/PeerPortWatch.h"
#include "qtmnp/hub/ConnectionListing.h"

class NetMIDIQTMNPEntry;
class NetMIDISubPortEntry;

// The page of a peer of the own protocol, with his Direct MIDI ports: those that he offers, and those that
// were open here and come back with him.
class NetMIDIQTMNPHostDetails : public ConnectionDetailsPage
{
public:
    explicit NetMIDIQTMNPHostDetails (NetMIDIQTMNPEntry& shownEntry);
    ~NetMIDIQTMNPHostDetails() override;

private:
    const Tr::NetMidiConnectionInfo& getInfo() const; // The row is there.
    void updateInfo() override;
    void updateTexts();
    void updatePorts();
    void showPort (const QTMNP_SubPort_Info& port, bool isOffered, bool isNew);
    void switchPort (const QTMNP_SubPort_Info& port, bool isOn);

    bool isDecided (bool accept) const override;
    void decide (bool accept, bool isOn) override;
    void rowGone() override;

    int layoutMore (int top) override;

    TarvLabel *addressLabel, *deviceLabel, *applicationLabel, *protocolLabel;
    TarvLabel *portsHeader, *portsMessage;
    std::vector<std::unique_ptr<NetMIDISubPortEntry>> ports;
    bool wasListShown = false;
    PeerPortWatch watch; // The last one: it calls the page.
};
