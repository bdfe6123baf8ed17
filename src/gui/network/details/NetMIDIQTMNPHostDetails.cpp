#include "gui/network/details/NetMIDIQTMNPHostDetails.h"

#include "foundation/juce/JuceText.h"
#include "gui/network/details/PeerTexts.h"
#include "gui/network/details/SessionTexts.h"
#include "gui/network/list/NetMIDIQTMNPEntry.h"
#include "gui/network/list/RowWidgets.h"
#include "netmidi/peers/NetworkProtocol.h"
#include "qtmnp/directmidi/NetMIDISubPortPersistence.h"
#include "qtmnp/hub/NetMidiManagerImpl.h"

#include <algorithm>
#include <utility>

using Tr::NetMidiManagerImpl;
using Tr::NetMIDISubPortPersistence;

NetMIDIQTMNPHostDetails::NetMIDIQTMNPHostDetails (NetMIDIQTMNPEntry& shownEntry) :
    ConnectionDetailsPage (shownEntry),
    addressLabel (addInfoLabel (LabelCopyMenu::valueOnly)),
    deviceLabel (addInfoLabel()),
    applicationLabel (addInfoLabel()),
    protocolLabel (addInfoLabel()),
    watch ([this] { requestRefresh(); })
{
    addOptions (true);
    portsHeader = addLabel (createStyledLabel (15, juce::Font::bold));
    showText (*portsHeader, "Remote Direct MIDI");
    portsMessage = addLabel (createStyledLabel (15, juce::Font::italic));
}

void NetMIDIQTMNPHostDetails::rowGone()
{
    watch.follow (nullptr);
    showPorts ({}, false);
}

const Tr::NetMidiConnectionInfo& NetMIDIQTMNPHostDetails::getInfo() const
{
    return static_cast<const NetMIDIQTMNPEntry&> (*getRow()).getInfo();
}

void NetMIDIQTMNPHostDetails::updateInfo()
{
    updateTexts();
    updatePorts();
}

// --- The peer -----------------------------------------------------------------------------------------

void NetMIDIQTMNPHostDetails::updateTexts()
{
    const auto& identity = getInfo().identity;
    Tarv::BString address;
    if (identity.address.hasAddress())
        address = "IP: " + identity.address.toStringWithPort();
    if (! address.isEmpty()
        && NetMidiManagerImpl::getInstance()->getDirectory()->hasUnicastHost (identity.address))
        address += " (manual IP)";

    showText (*addressLabel, toSingleLine (address));
    showText (*deviceLabel, toSingleLine (PeerTexts::device (identity)));
    showText (*applicationLabel, toSingleLine (PeerTexts::application (identity)));
    showText (*protocolLabel,
              Tarv::toJuce (SessionTexts::protocols (Tr::NetworkProtocol::own, identity.peer)));
}

bool NetMIDIQTMNPHostDetails::isDecided (bool accept) const
{
    const auto& identity = getInfo().identity;
    const auto* manager = NetMidiManagerImpl::getInstance();
    return accept ? manager->isInAcceptList (identity) : manager->isInRejectList (identity);
}

// Switching one decision on switches the other one off.
void NetMIDIQTMNPHostDetails::decide (bool accept, bool isOn)
{
    const auto& identity = getInfo().identity;
    auto* manager = NetMidiManagerImpl::getInstance();
    if (isOn || accept)
        manager->removeFromAcceptList (identity);
    if (isOn || ! accept)
        manager->removeFromRejectList (identity);
    if (isOn)
        accept ? manager->addToAcceptList (identity) : manager->addToRejectList (identity);
}

// --- Ports of the peer --------------------------------------------------------------------------------

void NetMIDIQTMNPHostDetails::updatePorts()
{
    const auto& info = getInfo();
    const bool isConnected = info.state == Tr::NetMidiConnectionInfo::Connected;
    watch.follow (isConnected ? NetMidiManagerImpl::getInstance()->findSession (info.identity.peer) : nullptr,
                  info.identity.peer);
    const bool isListReceived = watch.getOffered().has_value();

    rows.dropGone();
    showPorts (collectPorts (info.identity), isComplete);
    isComplete = isListReceived || ! isConnected;

    const auto& session = watch.getSession();
    const PeerTexts::PortFacts facts{ isConnected, session != nullptr,
                                      session != nullptr && session->supportsSubPorts(), isListReceived,
                                      ! rows.getRows().empty() };
    showText (*portsMessage, Tarv::toJuce (PeerTexts::missingPorts (
                                 facts, session != nullptr ? session->getRemoteIdentity() : info.identity)));
}

// Returns the ports that the peer offers, and those that are remembered and will be opened again.
std::vector<NetMIDISubPortEntry::Port> NetMIDIQTMNPHostDetails::collectPorts (const Tr::NetMidiIdentity& peer)
{
    std::vector<Port> ports;
    const auto add = [&] (const QTMNP_SubPort_Info& info, bool isOffered)
    {
        const auto isSame = [&] (const Port& port) { return port.info.equals (info); };
        if (std::any_of (ports.begin(), ports.end(), isSame))
            return;
        const auto port = watch.findPort (info);
        ports.push_back ({ info,
                           { false, isOffered, watch.getSession() != nullptr,
                             port != nullptr ? std::optional (port->getStatus()) : std::nullopt } });
    };
    for (const auto& info : watch.getOffered().value_or (PeerPortWatch::Ports()))
        add (info, true);
    for (const auto& info : NetMIDISubPortPersistence::instance()->getRemembered())
        if (info.host.equals (peer.knownName(), true))
            add (info, false);
    return ports;
}

void NetMIDIQTMNPHostDetails::showPorts (const std::vector<Port>& ports, bool animated)
{
    rows.update (
        ports, animated,
        [this] (const Port& port)
        {
            auto row = std::make_unique<NetMIDISubPortEntry> (port);
            row->onSwitch = [this, info = port.info] (bool isOn) { switchPort (info, isOn); };
            row->onGone = [this] { requestRefresh(); };
            return row;
        },
        [] (const auto& a, const auto& b) { return a.port.comesBefore (b.port); });
}

void NetMIDIQTMNPHostDetails::switchPort (const QTMNP_SubPort_Info& port, bool isOn)
{
    auto subPort = watch.findPort (port);
    if (isOn)
    {
        if (subPort == nullptr && watch.getSession() != nullptr)
            subPort = watch.getSession()->getOrCreateSubPort (port);
        if (subPort != nullptr)
            subPort->requestOpen();
    }
    else
    {
        if (subPort != nullptr)
            subPort->close (QTMNP_SubPort_ClosedByUser);
        NetMIDISubPortPersistence::instance()->forgetPort (port);
    }
    requestRefresh();
}

int NetMIDIQTMNPHostDetails::layoutMore (int top)
{
    for (const auto& row : rows.getRows()) // the background of a coloured row is aligned with the texts above
    {
        row->setBounds (10, top, getWidth() - 12, row->getHeight());
        top = row->getBottom();
    }
    return top;
}
