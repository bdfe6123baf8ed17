#include "platform/linux/midi/alsa_midi.h"
#include "platform/linux/midi/midi_delivery.h"
#include "platform/lock.h"
#include "platform/system.h"

#include <algorithm>
#include <ctime>
#include <poll.h>
#include <sys/eventfd.h>
#include <utility>

namespace platform
{

namespace
{

constexpr int64_t lookDelay = 100 * millisecond; // A USB device announces its client and ports one by one.
constexpr int64_t gapInterval = 5 * millisecond;

bool isAt (const snd_seq_addr_t& a, const snd_seq_addr_t& b)
{
    return a.client == b.client && a.port == b.port;
}

} // namespace

void AlsaMidi::run()
{
    setThreadPriority (2);
    while (! ending.load())
    {
        if (getClients().empty() && steadyMicroseconds() >= nextAttempt)
        {
            const Lock hold (changing);
            if (getClients().empty() && open())
                isNewsWanted.store (true);
            nextAttempt = steadyMicroseconds() + retryInterval;
        }
        readAll();
        auto until = sendAll();
        if (steadyMicroseconds() >= nextLook)
        {
            nextLook = AlsaPort::never;
            // If a lost device is back already, the list of devices hasn't changed, but the device must be
            // opened again.
            if (updateDevices() || std::exchange (isDeviceLost, false))
                isNewsWanted.store (true);
        }
        if (isNewsWanted.exchange (false))
            devicesChanged.call ([] (const auto& tell) { tell(); });

        until = std::min (until, nextLook);
        wait (getClients().empty() ? std::min (until, nextAttempt) : until);
    }
}

void AlsaMidi::wait (int64_t until) const
{
    std::vector<pollfd> waited{ { wakeUps, POLLIN, 0 } };
    for (const auto& client : getClients())
        waited.push_back ({ client->descriptor(), POLLIN, 0 });

    const auto left = std::max<int64_t> (0, until - steadyMicroseconds());
    const timespec time{ left / 1000000, left % 1000000 * 1000 };
    ppoll (waited.data(), waited.size(), until == AlsaPort::never ? nullptr : &time, nullptr);
    eventfd_t count = 0;
    eventfd_read (wakeUps, &count);
}

// --- Receiving ----------------------------------------------------------------------------------------

void AlsaMidi::readAll()
{
    for (const auto& client : getClients())
        read (*client);
}

void AlsaMidi::read (AlsaClient& client)
{
    bool hasArrived = false, isOverrun = false;
    std::shared_ptr<const Places> now;
    const auto forEachReceiver = [&] (auto&& function)
    {
        for (const auto& place : *now)
            if (place.client.get() == &client && place.receiving != nullptr)
                function (*place.receiving);
    };

    for (;;)
    {
        const auto* event = client.receive (isOverrun);
        now = getPlaces(); // read after the event, so that the port that it names is in the list
        if (isOverrun)
        {
            forEachReceiver ([&] (AlsaPort& port) { hasArrived |= port.missedSome(); });
            // Notices of ended connections may be among the dropped events.
            for (const auto& place : *now)
                lookAtConnections (place);
            nextLook = steadyMicroseconds() + lookDelay;
        }
        if (event == nullptr && ! isOverrun)
            break;
        if (event == nullptr)
            continue;
        if (event->source.client == SND_SEQ_CLIENT_SYSTEM && event->type >= SND_SEQ_EVENT_CLIENT_START
            && event->type <= SND_SEQ_EVENT_PORT_UNSUBSCRIBED)
        {
            notice (*event, *now);
            continue;
        }
        const auto bytes = client.decode (*event);
        if (bytes.empty())
            continue;
        const auto time = steadyMicroseconds();
        for (const auto& place : *now)
            if (place.client.get() == &client && place.port == event->dest.port && place.receiving != nullptr)
                hasArrived |= place.receiving->take ({ event->source.client, event->source.port },
                                                     bytes.data(), bytes.size(), time);
    }
    forEachReceiver ([&] (AlsaPort& port) { hasArrived |= port.hasToTell() && port.tell(); });
    if (hasArrived)
        MidiDelivery::instance().wake();
}

void AlsaMidi::notice (const snd_seq_event_t& event, const Places& now)
{
    if (event.type == SND_SEQ_EVENT_PORT_SUBSCRIBED || event.type == SND_SEQ_EVENT_PORT_UNSUBSCRIBED)
    {
        const auto& [sender, receiver] = event.data.connect;
        noticeConnection (sender, receiver, event.type == SND_SEQ_EVENT_PORT_UNSUBSCRIBED, now);
        return;
    }
    const auto own = getClients();
    const bool isOurs =
        std::any_of (own.begin(), own.end(),
                     [&] (const auto& client) { return client->number() == event.data.addr.client; });
    if (! isOurs)
        nextLook = steadyMicroseconds() + lookDelay;
}

void AlsaMidi::noticeConnection (snd_seq_addr_t sender, snd_seq_addr_t receiver, bool isEnd,
                                 const Places& now)
{
    for (const auto& place : now)
    {
        const bool isReceiver = isAt (receiver, place.address());
        if (! isReceiver && ! (isAt (sender, place.address()) && place.any().isForDevice))
            continue;
        if (isReceiver && isEnd && place.receiving != nullptr
            && place.receiving->senderLeft ({ sender.client, sender.port },
                                            place.client->countSenders (place.port) > 0))
            MidiDelivery::instance().wake();
        lookAtConnections (place);
    }
}

// The kernel reports the end of a connection to all clients or, if the other program was killed, only to our
// port. Either notice may be outdated by now, so the port's connections are read anew.
void AlsaMidi::lookAtConnections (const Place& place)
{
    auto& port = place.any();
    bool isEnd = false;
    if (port.isForDevice && port.isDeviceConnected() && ! place.client->isConnected (place.port))
    {
        port.deviceLeft();
        isEnd = isDeviceLost = true;
        nextLook = steadyMicroseconds() + lookDelay;
    }
    else if (! port.isForDevice && place.receiving != nullptr)
        isEnd = place.receiving->setSenders (place.client->countSenders (place.port));
    if (isEnd)
        MidiDelivery::instance().wake();
}

// --- Sending ------------------------------------------------------------------------------------------

int64_t AlsaMidi::sendAll()
{
    const auto now = steadyMicroseconds();
    auto next = AlsaPort::never;
    const auto used = getPlaces(); // keeps the list alive, because another one may replace it meanwhile
    for (const auto& place : *used)
    {
        if (place.sending != nullptr)
            next = std::min (next, place.sending->sendWaiting (now));
        if (place.receiving != nullptr && place.receiving->hasToTell())
            next = std::min (next, now + gapInterval);
    }
    return next;
}

// --- Devices ------------------------------------------------------------------------------------------

bool AlsaMidi::updateDevices()
{
    const auto all = getClients();
    if (all.empty())
        return false;
    auto now = std::make_shared<const Devices> (findAlsaDevices (all.front()->listPorts()));
    const Lock hold (lock);
    const bool isNew = *now != *present;
    present.swap (now);
    return isNew;
}

} // namespace platform
