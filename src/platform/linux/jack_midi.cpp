/*
 * Keeps the ports of a JACK client in step with the list `wanted`. Threads replace that list under
 * `lock`; publish() then takes `clientLock`, removes ports no longer wanted and registers new
 * ones. JACK's own thread takes no lock: exchangeAll() reads the published list through the atomic
 * `current` and marks it in `inUse`, and replacePublished() frees an old list only when that mark
 * is gone. The counter `periods` lets other threads wait for finished rounds.
 */
#include "platform/linux/jack_midi.h"

#include "platform/linux/midi_delivery.h"

#include <algorithm>
#include <chrono>
#include <csignal>
#include <thread>
#include <unordered_set>
#include <utility>

namespace platform
{

JackMidi& JackMidi::instance()
{
    // Never deleted: other objects may still close their ports after the end of this one.
    static auto* const midi = new JackMidi();
    return *midi;
}

JackMidi::JackMidi()
{
    sem_init (&chores, 0, 0);

    // A server that died would otherwise end the program at the next call.
    struct sigaction action = {};
    sigaction (SIGPIPE, nullptr, &action);
    if (action.sa_handler == SIG_DFL)
        std::signal (SIGPIPE, SIG_IGN);

    jack_set_error_function ([] (const char*) {});
    jack_set_info_function ([] (const char*) {});

    MidiDelivery::instance().runThread (
        "JACK", [this] { keepConnected(); },
        [this]
        {
            ending.store (true);
            sem_post (&chores);
        });
}

// --- Ports --------------------------------------------------------------------------------------------

void JackMidi::add (const std::shared_ptr<JackPort>& port)
{
    {
        const std::lock_guard hold (lock);
        // The list is replaced, not changed, because publish() may still be walking through the
        // old one. The lock is released before publish(), which takes it again.
        auto next = std::make_shared<Ports> (*wanted);
        next->push_back (port);
        wanted = std::move (next);
    }
    publish();
}

void JackMidi::remove (const std::shared_ptr<JackPort>& port)
{
    {
        const std::lock_guard hold (lock);
        auto next = std::make_shared<Ports> (*wanted);
        std::erase (*next, port);
        wanted = std::move (next);
    }
    if (! MidiDelivery::isThisThread())
        return publish();
    // publish() may wait for several periods, which would hold up delivery. So the wish is noted
    // first and then whoever waits for `chores` is woken.
    publishWanted.store (true);
    sem_post (&chores);
}

void JackMidi::publish()
{
    const std::lock_guard holdClient (clientLock);
    if (client == nullptr || serverEnded.load())
        return;

    // Read after `clientLock` is taken, so when two threads publish, the later one works with the
    // newest list.
    std::shared_ptr<const Ports> now;
    {
        const std::lock_guard hold (lock);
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

    // The order matters: while a port is published, JACK's thread still sends for it. Then the
    // list is replaced, and only after that are ports unregistered, so exchangeAll() does not ask
    // for the buffer of one that is gone.
    for (const auto& port : leaving)
        waitUntilSent (*port.owner);
    replacePublished (std::move (staying));
    for (const auto& port : leaving)
    {
        port.owner->setLive (false);
        unregisterPort (port.port);
    }
}

// After each change of the graph a thread of JACK's library walks through our ports to sum up latencies, and
// it dies when one is taken away meanwhile. The server tells when that is over.
void JackMidi::unregisterPort (jack_port_t* port)
{
    // After a change noted at period 100 this waits for the server's word and for period 102, but
    // for 0.2 s at most.
    waitUntil ([this] { return isGraphSettled.load() && periods.load() >= graphChange.load() + 2; });
    // Noted before the call, or the server's word about this change could come first and be wiped
    // out.
    noticeChange();
    jack_port_unregister (client, port);
}

void JackMidi::noticeChange()
{
    graphChange.store (periods.load());
    isGraphSettled.store (false);
}

void JackMidi::registerAdded (const Ports& now)
{
    auto next = *published;
    bool isAnyConnected = false;
    for (const auto& port : now)
    {
        if (port->isLive() || port->isLost())
            continue;
        if (auto* registered = registerPort (*port))
        {
            port->setLive (true);
            next.push_back ({ registered, port });
            isAnyConnected |= ! port->device.empty();
        }
    }
    if (next.size() != published->size())
        replacePublished (std::move (next));

    // Connections count from the next period on. What a device was sent before would be lost.
    const auto then = periods.load() + 2;
    // With 50 periods finished, the one now running ends as 51 and may lack the connection; the
    // one that ends as 52 has it.
    if (isAnyConnected)
        waitUntil ([&] { return periods.load() >= then; });
}

jack_port_t* JackMidi::registerPort (const JackPort& port)
{
    const bool isSending = port.direction == JackPort::Direction::sending;
    const auto flags = isSending ? JackPortIsOutput : JackPortIsInput;
    auto* registered = jack_port_register (client, port.name.c_str(), JACK_DEFAULT_MIDI_TYPE, flags, 0);
    if (registered == nullptr || port.device.empty())
        return registered;

    // jack_connect() takes the source first, then the destination. JACK is asked for our port's
    // name because it puts the client's name in front.
    const auto* own = jack_port_name (registered);
    const auto* device = port.device.c_str();
    if (jack_connect (client, isSending ? own : device, isSending ? device : own) == 0)
        return registered;
    unregisterPort (registered);
    return nullptr;
}

void JackMidi::waitUntil (const std::function<bool()>& isTrue) const
{
    // Callers are not told of a timeout and go on in either case. Once the server has ended, no
    // more periods can be expected.
    const auto limit = microsecondsNow() + 200000;
    while (! isTrue() && ! serverEnded.load() && microsecondsNow() < limit)
        std::this_thread::sleep_for (std::chrono::milliseconds (1));
}

void JackMidi::waitUntilSent (const JackPort& port) const
{
    if (port.direction == JackPort::Direction::sending && ! port.isLost())
        waitUntil ([&] { return port.hasSentAll (periods.load()); });
}

std::vector<JackMidi::PhysicalPort> JackMidi::physicalPorts (bool readable)
{
    std::vector<PhysicalPort> result;
    const std::lock_guard hold (clientLock);
    if (client == nullptr || serverEnded.load())
        return result;

    // Ports that we can read from are outputs in JACK's eyes.
    const auto flags = JackPortIsPhysical | (readable ? JackPortIsOutput : JackPortIsInput);
    const auto** names =
        jack_get_ports (client, nullptr, JACK_DEFAULT_MIDI_TYPE, static_cast<unsigned> (flags));
    if (names == nullptr)
        return result;

    const auto nameSize = static_cast<size_t> (jack_port_name_size());
    std::string first (nameSize, '\0'), second (nameSize, '\0');
    for (const auto** port = names; *port != nullptr; ++port)
    {
        char* const aliases[] = { first.data(), second.data() };
        const auto* found = jack_port_by_name (client, *port);
        const bool hasAlias = found != nullptr && jack_port_get_aliases (found, aliases) > 0;
        result.push_back ({ *port, hasAlias ? first.c_str() : "" });
    }
    jack_free (names);
    return result;
}

void JackMidi::setPortsChanged (std::function<void (bool)> function)
{
    portsChanged.set (std::move (function));
}

// --- On JACK's thread ---------------------------------------------------------------------------------

void JackMidi::replacePublished (PublishedPorts ports)
{
    auto next = std::make_unique<const PublishedPorts> (std::move (ports));
    // The new list goes in before the wait, so the next round cannot pick up the old one. The
    // assignment at the end then frees the old list.
    current.store (next.get());
    // JACK's thread needs microseconds for one round.
    while (inUse.load() == published.get())
        std::this_thread::sleep_for (std::chrono::microseconds (50));
    published = std::move (next);
}

void JackMidi::exchangeAll (uint32_t frames)
{
    // Once `inUse` says so and `current` is still the same, the list stays until the end of this round.
    const PublishedPorts* ports = nullptr;
    // If the list is exchanged between the load and the mark, replacePublished() may already have
    // freed it. The second look then finds another pointer, and the loop starts again before the
    // old one is used.
    do
    {
        ports = current.load();
        inUse.store (ports);
    } while (ports != current.load());

    bool hasArrived = false;
    beginPeriod (frames);
    if (ports != nullptr)
        for (const auto& port : *ports)
            hasArrived |= port.owner->exchange (jack_port_get_buffer (port.port, frames), period);
    inUse.store (nullptr);
    periods.store (period.number + 1);
    if (hasArrived)
        MidiDelivery::instance().wake();
}

void JackMidi::beginPeriod (uint32_t frames)
{
    // JACK's clock starts elsewhere and drifts away. A look at both counts only when nothing came in between.
    const auto before = microsecondsNow();
    const auto jackTime = jack_get_time();
    const auto after = microsecondsNow();
    // If JACK says 400 while our clock goes from 1000 to 1004, the difference is 1002 - 400 = 602.
    // A slower look keeps the last value, unless there is none yet.
    if (after - before < 10 || clockDifference == 0)
        clockDifference =
            (static_cast<double> (before) + static_cast<double> (after)) / 2 - static_cast<double> (jackTime);

    jack_nframes_t firstFrame = 0;
    jack_time_t start = 0, end = 0;
    float length = 0;
    if (jack_get_cycle_times (client, &firstFrame, &start, &end, &length) != 0 || end <= start)
    {
        // Without usable times the period is taken to start now; 256 frames at 48000 Hz make 5333
        // microseconds. The 64-bit factor keeps the product from overflowing.
        start = jackTime;
        end = start + frames * uint64_t (1000000) / jack_get_sample_rate (client);
    }
    period.number = periods.load();
    period.frames = frames;
    // Each exchange also saves the previous period's value, so ports get both. The start is
    // converted to our clock.
    period.startBefore = std::exchange (period.start, static_cast<double> (start) + clockDifference);
    period.frameLengthBefore = std::exchange (period.frameLength, static_cast<double> (end - start) / frames);
}

} // namespace platform
