#include "qtmnp/session/QTMNP_SubPort.h"

#include "netmidi/ports/QualifyName.h"
#include "platform/lock.h"
#include "qtmnp/session/TCP_MIDI_Transceiver.h"

#include <algorithm>

using qtmnp::SubPortStep;
using Tarv::BString;

namespace
{

BString hostOf (const TCP_MIDI_Transceiver& session, bool isLocal)
{
    return isLocal ? session.getLocalIdentity().name : session.getRemoteIdentity().knownName();
}

} // namespace

QTMNP_SubPort::QTMNP_SubPort (const QTMNP_SubPort_Info& info) :
    type (info.type),
    name (info.name),
    local (false),
    host (info.host)
{
    status.type = static_cast<uint8_t> (info.type);
    status.portKind = static_cast<uint8_t> (info.portKind);
    status.offered = info.directions;
}

QTMNP_SubPort::QTMNP_SubPort (const QTMNP_SubPort_Info& info, bool isOwn, uint16_t localIndex,
                              TCP_MIDI_Transceiver& owner) :
    type (info.type),
    name (info.name),
    local (isOwn),
    host (info.host),
    session (owner.weak_from_this())
{
    status.type = static_cast<uint8_t> (info.type);
    status.portKind = static_cast<uint8_t> (info.portKind);
    status.isLocal = isOwn;
    status.localIndex = localIndex;
    status.offered = info.directions;
}

QTMNP_SubPort::Status QTMNP_SubPort::getStatus() const
{
    const Lock hold (lock);
    return status;
}

std::shared_ptr<TCP_MIDI_Transceiver> QTMNP_SubPort::getSession() const
{
    const Lock hold (lock);
    return session.lock();
}

// --- Names --------------------------------------------------------------------------------------------

BString QTMNP_SubPort::getHost() const
{
    if (! host.isEmpty())
        return host;
    const auto owner = getSession();
    return owner == nullptr ? BString() : hostOf (*owner, local);
}

QTMNP_SubPort_Info QTMNP_SubPort::getInfo() const
{
    const auto now = getStatus();
    return { type, now.portKind, now.offered, name, getHost() };
}

BString QTMNP_SubPort::displayName() const
{
    return namingMode == 1 ? Tr::qualifyName (name, host) : name;
}

BString QTMNP_SubPort::prefixedName (bool isInput) const
{
    return (isInput ? "From " : "To ") + displayName();
}

BString QTMNP_SubPort::identifierText() const
{
    return host.isEmpty() ? name : host + ":" + name;
}

BString QTMNP_SubPort::reasonName (int reason)
{
    static constexpr const char* names[] = { "success",
                                             "user has closed the port",
                                             "connection terminated",
                                             "application terminated",
                                             "ID already in use",
                                             "general error",
                                             "port vanished",
                                             "port alias is not assigned",
                                             "error opening port",
                                             "direction not supported",
                                             "port is already open" };
    return reason >= 0 && reason < static_cast<int> (std::size (names)) ? names[reason] : "<unknown>";
}

// --- Changes ------------------------------------------------------------------------------------------

// Calls `take` with a step, and applies the step if `take` returns true. Returns true if that was done and
// there is a session.
template <typename Step>
bool QTMNP_SubPort::change (Step&& take)
{
    const auto owner = getSession();
    std::vector<SubPortStep::Event> events;
    bool isSilenced = false;
    {
        const Lock order (sending);
        const auto before = getStatus();
        SubPortStep step (before, name);
        if (! take (step))
            return false;
        isSilenced = (before.open & ~step.state.open & incoming()) != 0;
        {
            const Lock hold (lock);
            status = step.state;
        }
        if (owner != nullptr)
            for (const auto& [packetType, payload] : step.packets)
                owner->sendPacket (packetType, payload);
        events = std::move (step.events);
    }
    if (isSilenced)
        incomingMidi.dropUnfinished();
    for (const auto& event : events)
        notify (event);
    return owner != nullptr;
}

void QTMNP_SubPort::notify (const SubPortStep::Event& event)
{
    listeners.callNewestFirst (
        [&] (Listener& listener)
        {
            switch (event.kind)
            {
                case SubPortStep::Event::connecting:
                    return listener.subPortConnecting (*this);
                case SubPortStep::Event::connected:
                    return listener.subPortConnected (*this);
                case SubPortStep::Event::disconnected:
                    return listener.subPortDisconnected (*this, event.reason);
                case SubPortStep::Event::offeredChanged:
                    return listener.offeredDirectionsChanged (*this);
            }
        });
}

bool QTMNP_SubPort::requestOpen (uint16_t directions)
{
    // This is checked within the step. If the session ends afterwards, it closes its sub-ports, so the
    // request doesn't outlast it.
    const auto isPossible = [this]
    {
        const auto owner = getSession();
        return owner != nullptr && owner->getStatus().established;
    };
    return ! local
           && change (
               [&] (SubPortStep& step)
               {
                   if (! isPossible())
                       return false;
                   step.requestOpen (directions);
                   return true;
               });
}

bool QTMNP_SubPort::grant (uint16_t directions, uint8_t reason)
{
    return local
           && change (
               [&] (SubPortStep& step)
               {
                   step.grant (directions, reason);
                   return true;
               });
}

void QTMNP_SubPort::setOfferedDirections (uint16_t directions, bool tellPeer, uint8_t reason)
{
    change (
        [&] (SubPortStep& step)
        {
            step.setOffered (directions, tellPeer, reason);
            return true;
        });
}

void QTMNP_SubPort::setPortKind (uint8_t kind)
{
    change (
        [&] (SubPortStep& step)
        {
            step.state.portKind = kind;
            return true;
        });
}

bool QTMNP_SubPort::close (uint8_t reason)
{
    return change (
        [&] (SubPortStep& step)
        {
            step.close (reason);
            return true;
        });
}

// --- MIDI ---------------------------------------------------------------------------------------------

bool QTMNP_SubPort::send (const uint8_t* bytes, int length)
{
    const auto owner = getSession();
    const Lock order (sending);
    const auto now = getStatus();
    if (owner == nullptr || (now.open & (local ? QTMNP_SubPort_In : QTMNP_SubPort_Out)) == 0)
        return false;

    const auto header = qtmnp::SubPortData{ now.type, now.peerIndex, {} }.writeHeader();
    return owner->sendRun (QTMNP_MT_SubPortData, header,
                           { bytes, static_cast<size_t> (std::max (length, 0)) });
}

uint16_t QTMNP_SubPort::incoming() const
{
    return local ? QTMNP_SubPort_Out : QTMNP_SubPort_In;
}

void QTMNP_SubPort::receive (qtmnp::Bytes midi)
{
    if ((getStatus().open & incoming()) == 0)
        return;
    if (! incomingMidi.parse (midi.data(), static_cast<int> (midi.size()),
                              [this] (const uint8_t* message, int length) { deliver (message, length); }))
        Tr::logDroppedSysEx (identifierText());
}

void QTMNP_SubPort::endNotes()
{
    messageListeners.callNewestFirst ([] (MessageListener& listener) { listener.subPortEndsNotes(); });
}

void QTMNP_SubPort::catchUp()
{
    messageListeners.callNewestFirst ([] (MessageListener& listener) { listener.subPortCatchesUp(); });
}

void QTMNP_SubPort::deliver (const uint8_t* message, int length)
{
    messageListeners.callNewestFirst ([&] (MessageListener& listener)
                                      { listener.subPortData (*this, message, length); });
}

// --- For the session ----------------------------------------------------------------------------------

// Returns true if the provider has to answer.
template <typename Message>
bool QTMNP_SubPort::handle (const Message& message)
{
    bool isAnswerDue = false;
    change (
        [&] (SubPortStep& step)
        {
            if constexpr (std::is_same_v<Message, qtmnp::SubPortOpen>)
                isAnswerDue = step.handle (message);
            else
                step.handle (message);
            return true;
        });
    return isAnswerDue;
}

template bool QTMNP_SubPort::handle (const qtmnp::SubPortOpen&);
template bool QTMNP_SubPort::handle (const qtmnp::SubPortOpenReply&);
template bool QTMNP_SubPort::handle (const qtmnp::SubPortClose&);
template bool QTMNP_SubPort::handle (const qtmnp::SubPortFlags&);

void QTMNP_SubPort::endSession()
{
    change (
        [] (SubPortStep& step)
        {
            step.close (QTMNP_SubPort_ConnectionTerminated);
            step.state.peerIndex = Status::noIndex;
            return true;
        });
}

void QTMNP_SubPort::detach()
{
    {
        const Lock hold (lock);
        session.reset();
    }
    listeners.callNewestFirst ([this] (Listener& listener) { listener.subPortDetached (*this); });
}

void QTMNP_SubPort::removeListenerEverywhere (Listener* listener)
{
    for (const auto& owner : TCP_MIDI_Transceiver::liveSessions())
        for (const bool isLocal : { false, true })
            owner->forEachSubPort (0, isLocal,
                                   [=] (QTMNP_SubPort& subPort) { subPort.listeners.remove (listener); });
}
