#include "gui/network/NetMIDIProviderQTMNP.h"

#include "foundation/Alerts.h"
#include "gui/network/NetMIDIQTMNPEntry.h"
#include "gui/network/PeerRowState.h"
#include "qtmnp/hub/NetMidiManagerImpl.h"

#include <algorithm>
#include <utility>

using Tarv::BString;
using Tr::NetMidiManagerImpl;

NetMIDIProviderQTMNP::NetMIDIProviderQTMNP() : NetMIDIHostEntryProvider ("Tarv Network MIDI", "tarvnet") {}

void NetMIDIProviderQTMNP::start()
{
    auto* manager = NetMidiManagerImpl::getInstance();
    manager->directoryListeners.add (this);
    manager->connectionListeners.add (this);
}

void NetMIDIProviderQTMNP::stop()
{
    if (auto* manager = NetMidiManagerImpl::getExisting())
    {
        manager->directoryListeners.remove (this);
        manager->connectionListeners.remove (this);
    }
    takeEvents();
}

// --- The rows -----------------------------------------------------------------------------------------

NetMIDIQTMNPEntry* NetMIDIProviderQTMNP::find (const Tr::NetMidiConnectionInfo& record) const
{
    const auto found = std::find_if (
        getEntries().begin(), getEntries().end(),
        [&] (const auto& entry) { return static_cast<const NetMIDIQTMNPEntry&> (*entry).shows (record); });
    return found == getEntries().end() ? nullptr : static_cast<NetMIDIQTMNPEntry*> (found->get());
}

void NetMIDIProviderQTMNP::rescan()
{
    const auto happened = takeEvents();
    std::vector<const NetMIDIHostEntry*> current;
    for (const auto& record : onePerPeer (NetMidiManagerImpl::getInstance()->listConnections()))
    {
        auto* row = find (record);
        const bool wasPresent = row != nullptr && row->isPresent();
        if (row != nullptr)
            row->refresh (record);
        else
        {
            auto newRow = std::make_unique<NetMIDIQTMNPEntry> (*this, record);
            row = newRow.get();
            addEntry (std::move (newRow));
        }
        if (row->isDeleted() || (row->isPresent() && ! wasPresent))
            row->startNewAnimation();
        current.push_back (row);
    }

    for (const auto& entry : getEntries())
    {
        auto& row = static_cast<NetMIDIQTMNPEntry&> (*entry);
        if (! row.isDeleted() && std::find (current.begin(), current.end(), &row) == current.end())
        {
            row.setUnavailable();
            row.startDeleteAnimation();
        }
        for (const auto& event : happened)
            if (event.peer && event.peer == row.getPeer())
            {
                if (event.end)
                    row.setLastEnd (*event.end);
                if (event.wantsAttention)
                    getListener()->revealEntry (row);
            }
    }
}

// --- Discovery is off ---------------------------------------------------------------------------------

void NetMIDIProviderQTMNP::checkConditions()
{
    static constexpr const char* alertId = "NetworkMIDI_noDiscovery";
    const bool isWanted = getListener() != nullptr && ! NetMidiManagerImpl::isDiscoveryEnabled();
    if (std::exchange (alertShown, isWanted) == isWanted)
        return;
    if (! isWanted)
        return Tarv::Alerts::getInstance()->remove (alertId);
    Tarv::Alert alert (alertId);
    alert.text = "Warning: Tarv Network auto-discovery is turned off in Settings > Network Settings.";
    Tarv::Alerts::getInstance()->post (alert);
}

// --- On the threads of the manager --------------------------------------------------------------------

void NetMIDIProviderQTMNP::note (const Event& event)
{
    {
        const std::lock_guard hold (lock);
        events.push_back (event);
    }
    requestRescan();
}

std::vector<NetMIDIProviderQTMNP::Event> NetMIDIProviderQTMNP::takeEvents()
{
    const std::lock_guard hold (lock);
    return std::exchange (events, {});
}

void NetMIDIProviderQTMNP::incomingConnectionRequested (const Tr::NetMidiIdentity& peer)
{
    note ({ peer.peer, {}, true });
}

void NetMIDIProviderQTMNP::devicePortsReady (const Tr::NetMidiIdentity&, Tr::ConnectionKind,
                                             Tr::MidiManagerDev&, Tr::MidiManagerDev&)
{
    requestRescan();
}

void NetMIDIProviderQTMNP::deviceDisconnected (const Tr::NetMidiIdentity& peer, Tr::ConnectionKind,
                                               Tr::DisconnectCode code, const BString& reason,
                                               Tr::MidiManagerDev&, Tr::MidiManagerDev&)
{
    note ({ peer.peer, describeEnd (code, reason) });
}

void NetMIDIProviderQTMNP::connectionClosed (const Tr::NetMidiIdentity& peer, Tr::ConnectionKind,
                                             bool closedLocally, Tr::DisconnectCode code,
                                             const BString& reason)
{
    note ({ peer.peer, closedLocally ? BString() : describeEnd (code, reason) });
}

void NetMIDIProviderQTMNP::connectionStateChanged (const Tr::NetMidiIdentity&, Tr::ConnectionKind,
                                                   Tr::SessionState)
{
    requestRescan();
}
