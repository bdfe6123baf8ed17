#include "platform/linux/midi/jack_midi.h"
#include "platform/linux/midi/midi_delivery.h"
#include "platform/lock.h"

#include <algorithm>
#include <chrono>
#include <fstream>
#include <string>
#include <thread>
#include <unordered_set>
#include <utility>

// The thread "JACK": our ports at the server.

namespace platform
{

// Whether the thread with this number, one of this process, sleeps.
static bool isAsleep (int thread)
{
    std::ifstream file ("/proc/self/task/" + std::to_string (thread) + "/stat");
    std::string text;
    std::getline (file, text);
    return text.find (") S ") != std::string::npos;
}

void JackMidi::publish()
{
    const auto now = getWanted();
    unregisterUnwanted (*now);
    registerAdded (*now);
}

void JackMidi::unregisterUnwanted (const Ports& now)
{
    const std::unordered_set<std::shared_ptr<JackPort>> wantedNow (now.begin(), now.end());
    PublishedPorts staying, gone;
    for (const auto& port : *published)
        (wantedNow.contains (port.owner) && ! port.owner->isLost() ? staying : gone).push_back (port);
    if (gone.empty())
        return;

    waitUntilSent (gone);
    replacePublished (std::move (staying));
    for (const auto& port : gone)
        port.owner->setLive (false);
    // While another program closes, each change makes the server wait seconds for that program's answer, and
    // all its clients wait, too. So wait until the server has reported nothing for a while.
    constexpr int64_t calm = 50 * millisecond;
    if (std::any_of (gone.begin(), gone.end(),
                     [] (const PublishedPort& port) { return port.owner->isLost(); }))
        waitUntil ([this] { return steadyMicroseconds() >= lastNotice.load() + calm; });
    for (const auto& port : gone)
        unregister (port.port);
}

// After each change of the graph, the notification thread of JACK's library walks through our ports. It
// crashes if a port is removed from their list meanwhile. The server doesn't report every change, so waiting
// for a quiet moment doesn't help. But the server notifies that thread of each new name. So the port is
// renamed, and `holdNotices` keeps the thread in that notification until the port is removed.
void JackMidi::unregister (jack_port_t* port)
{
    const std::string name = jack_port_short_name (port);
    leavingPort.store (port);
    auto stage = Leaving::isNamed;
    // A busy computer may need several attempts.
    for (int tries = 0; tries < 5 && stage != Leaving::isHeld && ! serverEnded.load(); ++tries)
    {
        leaving.store (Leaving::isNamed);
        jack_port_rename (client, port, name.c_str());
        waitUntil ([this] { return leaving.load() == Leaving::isHeld; });
        stage = leaving.exchange (Leaving::goes);
    }
    if (! serverEnded.load())
        jack_port_unregister (client, port);
    leavingPort.store (nullptr);
}

// Keeps JACK's notification thread in its callback until the port is removed. `jack_port_unregister` removes
// the port from the list, and then sleeps until the server has answered. But the server may be waiting for
// the notification thread. So the notification thread must continue as soon as the thread "JACK" sleeps.
void JackMidi::holdNotices (jack_port_id_t renamed)
{
    auto stage = Leaving::isNamed;
    if (jack_port_by_id (client, renamed) != leavingPort.load()
        || ! leaving.compare_exchange_strong (stage, Leaving::isHeld))
        return;
    waitUntil ([this] { return leaving.load() != Leaving::isHeld; });
    stage = Leaving::isHeld;
    // If this succeeds, the thread "JACK" hasn't continued within the time limit of waitUntil, and this
    // thread doesn't wait any longer.
    if (! leaving.compare_exchange_strong (stage, Leaving::isNamed))
        waitUntil ([this] { return isAsleep (ownThread); });
}

void JackMidi::registerAdded (const Ports& now)
{
    auto next = *published;
    Ports added, withDevice;
    for (const auto& port : now)
    {
        if (port->isLive() || port->isLost())
            continue;
        if (auto* registered = registerPort (*port))
        {
            next.push_back ({ registered, port });
            (port->isForDevice ? withDevice : added).push_back (port);
        }
        else if (port->isForDevice)
        {
            port->leaveAll();
            MidiDelivery::instance().wake();
        }
    }
    if (next.size() != published->size())
        replacePublished (std::move (next));
    for (const auto& port : added)
        port->setLive (true);

    // A connection takes effect in the next period. What is sent to a device before would be lost.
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
    unregister (registered);
    return nullptr;
}

void JackMidi::waitUntil (const std::function<bool()>& isTrue) const
{
    const auto limit = steadyMicroseconds() + 200000;
    while (! isTrue() && ! serverEnded.load() && steadyMicroseconds() < limit)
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
