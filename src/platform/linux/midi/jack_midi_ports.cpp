#include "platform/linux/midi/jack_midi.h"
#include "platform/lock.h"

#include <algorithm>
#include <chrono>
#include <thread>
#include <unordered_set>
#include <utility>

// The thread "JACK": our ports at the server.

namespace platform
{

void JackMidi::publish()
{
    std::shared_ptr<const Ports> now;
    {
        const Lock hold (lock);
        now = wanted;
    }
    unregisterUnwanted (*now);
    registerAdded (*now);
}

void JackMidi::unregisterUnwanted (const Ports& now)
{
    const std::unordered_set<std::shared_ptr<JackPort>> wantedNow (now.begin(), now.end());
    PublishedPorts staying, leaving;
    for (const auto& port : *published)
        (wantedNow.contains (port.owner) && ! port.owner->isLost() ? staying : leaving).push_back (port);
    if (leaving.empty())
        return;

    waitUntilSent (leaving);
    replacePublished (std::move (staying));
    std::vector<jack_port_t*> ports;
    for (const auto& port : leaving)
    {
        port.owner->setLive (false);
        ports.push_back (port.port);
    }
    // A program that leaves and takes its device with it changes more than the server tells,
    // and after each change JACK's library walks through our ports, as below.
    constexpr int64_t calm = 50 * millisecond;
    if (std::any_of (leaving.begin(), leaving.end(),
                     [] (const PublishedPort& port) { return port.owner->isLost(); }))
        waitUntil ([this] { return microsecondsNow() >= lastNotice.load() + calm; });
    unregister (std::move (ports));
}

// After each change of the graph a thread of JACK's library walks through our ports to sum up latencies, and
// it dies when one is taken away meanwhile. The server tells when that is over. The next walk comes with the
// next period at the earliest: until then there is time for many.
void JackMidi::unregister (std::vector<jack_port_t*> ports)
{
    constexpr int64_t safety = 500;
    while (! ports.empty() && ! serverEnded.load())
    {
        waitUntil ([this] { return isGraphSettled.load() && periods.load() >= graphChange.load() + 2; });
        noticeChange();
        do
        {
            jack_port_unregister (client, ports.back());
            ports.pop_back();
        } while (! ports.empty() && ! isFreewheeling.load()
                 && microsecondsNow() + safety < nextPeriod.load());
    }
}

void JackMidi::noticeChange()
{
    graphChange.store (periods.load());
    isGraphSettled.store (false);
    lastNotice.store (microsecondsNow());
}

void JackMidi::registerAdded (const Ports& now)
{
    auto next = *published;
    Ports added, withDevice;
    for (const auto& port : now)
    {
        if (port->isLive() || port->isLost() || port->isRefused())
            continue;
        if (auto* registered = registerPort (*port))
        {
            next.push_back ({ registered, port });
            (port->isForDevice ? withDevice : added).push_back (port);
        }
        else if (port->isForDevice)
            port->refuse();
    }
    if (next.size() != published->size())
        replacePublished (std::move (next));
    for (const auto& port : added)
        port->setLive (true);

    // Connections count from the next period on. What a device was sent before would be lost.
    const auto then = periods.load() + 2;
    if (! withDevice.empty())
        waitUntil ([&] { return periods.load() >= then; });
    for (const auto& port : withDevice)
        port->setLive (true);
}

jack_port_t* JackMidi::registerPort (const JackPort& port)
{
    const bool isSending = port.direction == JackPort::Direction::sending;
    auto flags = static_cast<unsigned long> (isSending ? JackPortIsOutput : JackPortIsInput);
    if (port.isInstrument)
        flags |= JackPortIsPhysical | JackPortIsTerminal;
    auto* registered = jack_port_register (client, port.name.c_str(), JACK_DEFAULT_MIDI_TYPE, flags, 0);
    if (registered == nullptr || ! port.isForDevice)
        return registered;

    const auto* own = jack_port_name (registered);
    const auto* device = port.device.c_str();
    if (jack_connect (client, isSending ? own : device, isSending ? device : own) == 0)
        return registered;
    unregister ({ registered });
    return nullptr;
}

void JackMidi::waitUntil (const std::function<bool()>& isTrue) const
{
    const auto limit = microsecondsNow() + 200000;
    while (! isTrue() && ! serverEnded.load() && microsecondsNow() < limit)
        std::this_thread::sleep_for (std::chrono::milliseconds (1));
}

void JackMidi::waitUntilSent (const PublishedPorts& ports) const
{
    waitUntil (
        [&]
        {
            return std::all_of (ports.begin(), ports.end(),
                                [this] (const PublishedPort& port)
                                { return port.owner->isLost() || port.owner->hasSentAll (periods.load()); });
        });
}

} // namespace platform
