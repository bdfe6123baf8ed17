#include "gui/network/NetMIDIQTMNPHostDetails.h"

#include "foundation/JuceText.h"
#include "gui/network/NetMIDIQTMNPEntry.h"
#include "gui/network/NetMIDISubPortEntry.h"
#include "gui/network/PeerTexts.h"
#include "gui/network/RowWidgets.h"
#include "gui/network/SessionTexts.h"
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
    watch (shownEntry.getPeer(), [this] { requestRefresh(); })
{
    addOptions (true);
    portsHeader = addLabel (createStyledLabel (15, juce::Font::bold));
    showText (*portsHeader, "Remote Direct MIDI");
    portsMessage = addLabel (createStyledLabel (15, juce::Font::italic));
}

NetMIDIQTMNPHostDetails::~NetMIDIQTMNPHostDetails() = default;

void NetMIDIQTMNPHostDetails::rowGone()
{
    watch.follow (nullptr);
    ports.clear();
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
    showText (*protocolLabel, Tarv::toJuce (SessionTexts::protocols ("tarvnet", identity.peer)));
}

bool NetMIDIQTMNPHostDetails::isDecided (bool accept) const
{
    const auto& identity = getInfo().identity;
    const auto* manager = NetMidiManagerImpl::getInstance();
    return accept ? manager->isInAcceptList (identity) : manager->isInRejectList (identity);
}

// Each takes back the other.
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

// --- His ports ----------------------------------------------------------------------------------------

void NetMIDIQTMNPHostDetails::updatePorts()
{
    const auto& info = getInfo();
    const bool isConnected = info.state == Tr::NetMidiConnectionInfo::Connected;
    watch.follow (isConnected ? NetMidiManagerImpl::getInstance()->findSession (info.identity.peer)
                              : nullptr);

    const auto offered = watch.getOffered();
    if (offered)
        for (const auto& port : *offered)
            showPort (port, true, wasListShown);
    wasListShown = offered.has_value();
    const auto isOffered = [&] (const QTMNP_SubPort_Info& port)
    {
        return offered
               && std::any_of (offered->begin(), offered->end(),
                               [&] (const auto& other) { return other.equals (port); });
    };
    const auto remembered = NetMIDISubPortPersistence::instance()->getRemembered();
    for (const auto& port : remembered)
        if (port.host.equals (info.identity.knownName(), true) && ! isOffered (port))
            showPort (port, false, false);

    for (const auto& each : ports)
        if (! each->isDeleted() && ! isOffered (each->port)
            && ! NetMIDISubPortPersistence::instance()->isRemembered (each->port))
            each->startDeleteAnimation();
    std::erase_if (ports, [] (const auto& each) { return each->isDeleted() && each->hasGone(); });
    std::stable_sort (ports.begin(), ports.end(),
                      [] (const auto& a, const auto& b) { return a->port.comesBefore (b->port); });

    const auto& session = watch.getSession();
    for (const auto& each : ports)
    {
        SubPortFacts facts{ each->isDeleted(), each->isOffered, session != nullptr, {} };
        if (const auto port = watch.findPort (each->port))
            facts.port = port->getStatus();
        each->show (lookOf (facts));
    }
    const PeerTexts::PortFacts facts{ isConnected, session != nullptr,
                                      session != nullptr && session->supportsSubPorts(), offered.has_value(),
                                      ! ports.empty() };
    showText (*portsMessage, Tarv::toJuce (PeerTexts::missingPorts (
                                 facts, session != nullptr ? session->getRemoteIdentity() : info.identity)));
}

void NetMIDIQTMNPHostDetails::showPort (const QTMNP_SubPort_Info& port, bool isOffered, bool isNew)
{
    auto found = std::find_if (ports.begin(), ports.end(),
                               [&] (const auto& each) { return each->port.equals (port); });
    if (found == ports.end())
    {
        auto each = std::make_unique<NetMIDISubPortEntry> (port);
        each->onSwitch = [this, port] (bool isOn) { switchPort (port, isOn); };
        each->onGone = [this] { requestRefresh(); };
        addAndMakeVisible (*each);
        if (isNew)
            each->startNewAnimation();
        found = ports.insert (ports.end(), std::move (each));
    }
    else if ((*found)->isDeleted() || (isOffered && ! (*found)->isOffered))
        (*found)->startNewAnimation();
    (*found)->isOffered = isOffered;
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
    for (const auto& each : ports)
    {
        each->setBounds (10, top, getWidth() - 12, each->getHeight());
        top = each->getBottom();
    }
    return top;
}
