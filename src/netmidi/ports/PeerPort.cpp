#include "netmidi/ports/PeerPort.h"

#include "midi/ports/MidiManager.h"
#include "midi/ports/TypeCodes.h"
#include "midi/routing/MIDIAliasManager.h"
#include "midi/virtual/ZMIDIFactory.h"
#include "netmidi/ports/PeerPortKeeper.h"
#include "netmidi/ports/PeerPortRules.h"
#include "platform/lock.h"

#include <optional>

namespace Tr
{

using Tarv::BString;

std::atomic<BString (*) (const BString&)> PeerPort::naming{ [] (const BString& name) { return name; } };

static std::atomic<int64_t> connectionsMade{ 0 };

PeerPort::PeerPort (Owner& ownerOfPort, const char* protocolId) :
    owner (ownerOfPort),
    connection (std::make_shared<Connection> (owner, rankOfProtocol (protocolId)))
{
}

PeerPort::~PeerPort()
{
    end();
}

void PeerPort::follow (const std::function<State()>& look)
{
    std::optional<State> told;
    for (auto state = look(); state != told; state = look())
    {
        set (state);
        told = state;
    }
}

void PeerPort::set (const State& state)
{
    {
        const Lock hold (connection->lock);
        if (connection->state == state)
            return;
        if (state.link == Link::stands && connection->state.link != Link::stands)
        {
            connection->number = ++connectionsMade;
            connection->mustReportPortsGone = true;
        }
        connection->state = state;
    }
    PeerPortKeeper::update (connection);
}

void PeerPort::connectedAnew()
{
    {
        const Lock hold (connection->lock);
        connection->number = ++connectionsMade;
    }
    PeerPortKeeper::update (connection);
}

void PeerPort::end()
{
    if (! connection->owner.remove (&owner) || PeerPortKeeper::getExisting() == nullptr)
        return;
    State last;
    {
        const Lock hold (connection->lock);
        last.peer = connection->state.peer;
        last.part = connection->state.part;
    }
    set (last);
}

BString PeerPort::getName() const
{
    const Lock hold (connection->lock);
    return connection->portName;
}

void PeerPort::dismissPorts (const BString& fromPeerName, const BString& toPeerName) const
{
    const auto virtualName = getName();
    const auto dismiss = [&] (bool isInput, const BString& name)
    {
        if (auto* alias = MIDIAliasManager::instance()->findAlias (name, isInput ? MIDIAlias::input
                                                                                 : MIDIAlias::output))
            alias->setFlag (MIDIAlias::dismissed, true);
    };
    dismiss (true, fromPeerName);
    dismiss (false, toPeerName);
    for (const bool isInput : { true, false })
        if (! virtualName.isEmpty())
            dismiss (isInput, ZMIDIFactory::findShownName (isInput, virtualName));
}

PeerPort::Ends PeerPort::findVirtualPorts() const
{
    auto* manager = MidiManager::getExisting();
    const auto name = getName();
    if (manager == nullptr || name.isEmpty())
        return {};
    const auto find = [&] (bool isInput)
    {
        return manager->getDevice (
            manager->findDeviceIndex (ZMIDIFactory::findShownName (isInput, name), isInput, TypeCode::ZMID),
            isInput);
    };
    return { find (true), find (false) };
}

} // namespace Tr
