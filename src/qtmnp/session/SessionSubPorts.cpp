#include "qtmnp/session/SessionSubPorts.h"

#include "platform/lock.h"
#include "qtmnp/session/TCP_MIDI_Transceiver.h"

#include <algorithm>
#include <chrono>
#include <thread>

using Tarv::BString;
using namespace std::chrono_literals;

namespace
{

constexpr size_t maxSubPorts = 1000; // limited, because peers can request ports that don't exist

} // namespace

Tarv::ListenerList<SessionSubPorts::SubPortListener>& SessionSubPorts::subPortListenersOfAll()
{
    static auto& all = *new Tarv::ListenerList<SubPortListener>;
    return all;
}

template <typename Function>
void SessionSubPorts::callListeners (Function&& tell)
{
    subPortListeners.callNewestFirst (tell);
    subPortListenersOfAll().callNewestFirst (tell);
}

// --- The sub-ports ------------------------------------------------------------------------------------

SessionSubPorts::SubPorts SessionSubPorts::getSubPorts() const
{
    const Lock hold (subPortLock);
    return subPorts;
}

void SessionSubPorts::forEachSubPort (int type, bool isLocal,
                                      const std::function<void (QTMNP_SubPort&)>& visit) const
{
    for (const auto& subPort : getSubPorts())
        if (ownSession.isDestroyed())
            return;
        else if ((type == 0 || subPort->getType() == type) && subPort->isLocal() == isLocal)
            visit (*subPort);
}

std::shared_ptr<QTMNP_SubPort> SessionSubPorts::subPortAt (uint16_t index) const
{
    const Lock hold (subPortLock);
    return index < subPorts.size() ? subPorts[index] : nullptr;
}

std::shared_ptr<QTMNP_SubPort> SessionSubPorts::findSubPort (int type, const BString& name) const
{
    for (const auto& subPort : getSubPorts())
        if (! subPort->isLocal() && subPort->getType() == type && subPort->getName().equals (name, true))
            return subPort;
    return nullptr;
}

std::shared_ptr<QTMNP_SubPort> SessionSubPorts::add (const QTMNP_SubPort_Info& info, bool isLocal)
{
    if (detached || subPorts.size() >= maxSubPorts)
        return nullptr;
    subPorts.push_back (
        std::make_shared<QTMNP_SubPort> (info, isLocal, static_cast<uint16_t> (subPorts.size()), ownSession));
    return subPorts.back();
}

std::shared_ptr<QTMNP_SubPort> SessionSubPorts::getOrCreateSubPort (const QTMNP_SubPort_Info& info)
{
    if (info.name.trim().isEmpty())
        return nullptr;

    auto port = info;
    if (const auto host = ownSession.getRemoteIdentity().knownName(); ! host.isEmpty())
        port.host = host;
    std::shared_ptr<QTMNP_SubPort> added;
    {
        const Lock hold (subPortLock);
        for (const auto& subPort : subPorts)
            if (! subPort->isLocal() && subPort->getType() == info.type
                && subPort->getName().equals (info.name, true))
                return subPort;
        added = add (port, false);
    }
    if (added != nullptr)
        callListeners ([&] (SubPortListener& listener) { listener.subPortAdded (*added); });
    return added;
}

std::shared_ptr<QTMNP_SubPort> QTMNP_SubPort_Info::findSubPort() const
{
    // The previous session of a peer that has come back may still exist.
    for (const bool isEstablished : { true, false })
        for (const auto& session : TCP_MIDI_Transceiver::liveSessions())
            if (session->getStatus().established == isEstablished
                && session->getRemoteIdentity().knownName() == host)
                if (auto subPort = session->findSubPort (type, name))
                    return subPort;
    return nullptr;
}

// --- Lists --------------------------------------------------------------------------------------------

void SessionSubPorts::subscribeSubPortList (SubPortListSubscriber* subscriber)
{
    if (ownSession.isDestroyed())
        return;
    const bool isFirst = subscribers.isEmpty();
    subscribers.add (subscriber);
    if (subscriber == nullptr || ! ownSession.supportsSubPorts())
        return;

    constexpr int type = QTMNP_SubPort_DirectMIDI;
    std::optional<SubPortList> held;
    {
        const Lock hold (subPortLock);
        if (const auto found = remoteLists.find (type); found != remoteLists.end())
            held = found->second;
    }
    if (held)
        subscriber->subPortListReceived (ownSession, type, *held);
    if (isFirst || ! held || held->empty())
        sendSubscription (true);
}

void SessionSubPorts::unsubscribeSubPortList (SubPortListSubscriber* subscriber)
{
    if (! subscribers.remove (subscriber) || ! subscribers.isEmpty())
        return;
    {
        const Lock hold (subPortLock);
        remoteLists.erase (QTMNP_SubPort_DirectMIDI);
    }
    if (ownSession.supportsSubPorts())
        sendSubscription (false);
}

void SessionSubPorts::sendSubscription (bool subscribe)
{
    if (ownSession.getStatus().established)
        ownSession.sendPacket (QTMNP_MT_SubPortListSubscribe,
                               qtmnp::SubPortListSubscribe{ QTMNP_SubPort_DirectMIDI, subscribe }.write());
}

void SessionSubPorts::subscribeAgain()
{
    if (ownSession.supportsSubPorts() && ! subscribers.isEmpty())
        sendSubscription (true);
}

bool SessionSubPorts::sendSubPortList (int type, const SubPortList& list)
{
    const Lock wholeList (listRun);
    size_t first = 0;
    do
    {
        if (first > 0)
            std::this_thread::sleep_for (1ms); // lets MIDI go first
        size_t count = 0;
        const auto page = qtmnp::SubPortListPage::write (static_cast<uint8_t> (type), list, first, count);
        if (! ownSession.getStatus().established)
            return false;
        ownSession.sendPacket (QTMNP_MT_SubPortList, page);
        first += count;
    } while (first < list.size());
    return ownSession.getStatus().established;
}

// --- Messages of the peer -----------------------------------------------------------------------------

void SessionSubPorts::handleSubPortMessage (uint8_t type, qtmnp::Bytes payload)
{
    // Replies and offers come only from the provider of a port, so they never concern a local port.
    const auto toPortOfPeer = [this] (const auto& message, uint16_t index)
    {
        const auto subPort = subPortAt (index);
        if (subPort != nullptr && ! subPort->isLocal())
            subPort->handle (message);
    };
    switch (type)
    {
        case QTMNP_MT_SubPortListSubscribe:
            if (const auto message = qtmnp::SubPortListSubscribe::read (payload))
                handle (*message);
            break;
        case QTMNP_MT_SubPortList:
            if (const auto message = qtmnp::SubPortListPage::read (payload))
                handle (*message);
            break;
        case QTMNP_MT_SubPortOpen:
            if (const auto message = qtmnp::SubPortOpen::read (payload))
                handle (*message);
            break;
        case QTMNP_MT_SubPortOpenReply:
            if (const auto message = qtmnp::SubPortOpenReply::read (payload))
                toPortOfPeer (*message, message->requesterIndex);
            break;
        case QTMNP_MT_SubPortFlags:
            if (const auto message = qtmnp::SubPortFlags::read (payload))
                toPortOfPeer (*message, message->receiverIndex);
            break;
        case QTMNP_MT_SubPortClose:
            if (const auto message = qtmnp::SubPortClose::read (payload))
                if (const auto subPort = subPortAt (message->receiverIndex))
                    subPort->handle (*message);
            break;
        case QTMNP_MT_SubPortData:
            if (const auto message = qtmnp::SubPortData::read (payload))
                if (const auto subPort = subPortAt (message->receiverIndex))
                    subPort->receive (message->midi);
            break;
        default:
            break;
    }
}

void SessionSubPorts::handle (const qtmnp::SubPortListSubscribe& message)
{
    if (message.subscribe && subPortListeners.isEmpty() && subPortListenersOfAll().isEmpty())
        sendSubPortList (message.type, {});
    callListeners ([&] (SubPortListener& listener)
                   { listener.subPortListSubscription (ownSession, message.type, message.subscribe); });
}

void SessionSubPorts::handle (const qtmnp::SubPortListPage& page)
{
    const auto host = ownSession.getRemoteIdentity().knownName();
    SubPortList list;
    {
        const Lock hold (subPortLock);
        auto whole = pages[page.type].add (page);
        if (! whole)
            return;
        for (auto& info : *whole)
            info.host = host;
        list = std::move (*whole);
        remoteLists[page.type] = list;
    }

    forEachSubPort (page.type, false,
                    [&] (QTMNP_SubPort& subPort)
                    {
                        const auto listed =
                            std::find_if (list.rbegin(), list.rend(),
                                          [&] (const QTMNP_SubPort_Info& info)
                                          { return info.name.equals (subPort.getName(), true); });
                        subPort.setOfferedDirections (listed == list.rend() ? 0 : listed->directions, true,
                                                      QTMNP_SubPort_PortVanished);
                    });
    if (page.type == QTMNP_SubPort_DirectMIDI && ownSession.getStatus().established)
        subscribers.callNewestFirst ([&] (SubPortListSubscriber& subscriber)
                                     { subscriber.subPortListReceived (ownSession, page.type, list); });
}

// The peer numbers its sub-ports anew in each session, so the index alone doesn't identify the port.
void SessionSubPorts::handle (const qtmnp::SubPortOpen& message)
{
    const auto host = ownSession.getLocalIdentity().name;
    std::shared_ptr<QTMNP_SubPort> subPort;
    bool isNew = false;
    {
        const Lock hold (subPortLock);
        const auto known = std::find_if (subPorts.begin(), subPorts.end(),
                                         [&] (const auto& other)
                                         {
                                             const auto index = other->getStatus().peerIndex;
                                             return other->isLocal() && other->getType() == message.type
                                                    && other->getName() == message.name
                                                    && (index == QTMNP_SubPort::Status::noIndex
                                                        || index == message.requesterIndex);
                                         });
        isNew = known == subPorts.end();
        subPort = isNew ? add ({ message.type, 0, 0, message.name, host }, true) : *known;
    }
    if (subPort == nullptr)
        return;
    if (isNew)
        callListeners ([&] (SubPortListener& listener) { listener.subPortAdded (*subPort); });
    if (subPort->handle (message))
        callListeners ([&] (SubPortListener& listener)
                       { listener.subPortOpenRequested (*subPort, message.directions); });
}

// --- The life of the session --------------------------------------------------------------------------

void SessionSubPorts::endNotesOfSubPorts()
{
    for (const auto& subPort : getSubPorts())
        subPort->endNotes();
}

void SessionSubPorts::catchUpSubPorts()
{
    for (const auto& subPort : getSubPorts())
        subPort->catchUp();
}

void SessionSubPorts::endSubPorts()
{
    SubPorts all;
    {
        const Lock hold (subPortLock);
        pages.clear();
        remoteLists.clear();
        all = subPorts;
    }
    for (auto subPort = all.rbegin(); subPort != all.rend(); ++subPort)
        (*subPort)->endSession();
}

void SessionSubPorts::detachSubPorts()
{
    SubPorts all;
    {
        const Lock hold (subPortLock);
        detached = true;
        all.swap (subPorts);
    }
    for (const auto& subPort : all)
        subPort->detach();
}
