#include "platform/linux/jack_midi.h"

#include "platform/system.h"

#include <algorithm>
#include <chrono>
#include <csignal>
#include <ctime>
#include <unordered_set>
#include <utility>

namespace platform
{

namespace
{

constexpr int64_t millisecond = 1000;
constexpr int64_t retryInterval = 2000 * millisecond;
// A server that ends still writes to its clients, and dies of it when one is gone. After eight such deaths
// JACK lets no server start on the computer. So the dead client is closed when the server has ended for sure.
constexpr int64_t closeDelay = 1000 * millisecond;
// A driver names its ports right after it has registered them, and the server does not tell of that.
constexpr int64_t noticeDelay = 100 * millisecond;

int64_t microsecondsNow()
{
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    return std::chrono::duration_cast<std::chrono::microseconds> (now).count();
}

} // namespace

JackMidi& JackMidi::instance()
{
    // Never deleted: other objects may still close their ports after the end of this one.
    static auto* const midi = new JackMidi();

    static const struct AtExit
    {
        ~AtExit() { midi->shutDown(); }
    } atExit;

    return *midi;
}

JackMidi::JackMidi()
{
    sem_init (&work, 0, 0);

    // A server that died would otherwise end the program at the next call.
    struct sigaction action = {};
    sigaction (SIGPIPE, nullptr, &action);
    if (action.sa_handler == SIG_DFL)
        std::signal (SIGPIPE, SIG_IGN);

    jack_set_error_function ([] (const char*) {});
    jack_set_info_function ([] (const char*) {});
    thread = std::thread ([this] { runThread(); });
}

void JackMidi::shutDown()
{
    ending.store (true);
    wake();
    {
        // A callback that never returns must not keep the program from ending.
        std::unique_lock hold (lock);
        changed.wait_for (hold, std::chrono::seconds (2), [this] { return hasEnded; });
    }
    thread.detach();
    leaveServer();
    closeClient();
}

void JackMidi::add (std::shared_ptr<JackPort> port)
{
    const std::lock_guard hold (lock);
    auto next = std::make_shared<Ports> (*wanted);
    next->push_back (std::move (port));
    wanted = std::move (next);
}

bool JackMidi::remove (const std::shared_ptr<JackPort>& port)
{
    const std::lock_guard hold (lock);
    auto next = std::make_shared<Ports> (*wanted);
    if (std::erase (*next, port) == 0)
        return false;
    wanted = std::move (next);
    return true;
}

void JackMidi::publish()
{
    const std::lock_guard holdClient (clientLock);
    if (client == nullptr || serverEnded.load())
        return;

    std::shared_ptr<const Ports> now;
    {
        const std::lock_guard hold (lock);
        now = wanted;
    }
    unregisterRemoved (*now);
    registerAdded (*now);
}

bool JackMidi::isConnected()
{
    std::unique_lock hold (lock);
    changed.wait (hold, [this] { return hasTried || hasEnded; });
    return connected.load();
}

std::vector<JackMidi::PhysicalPort> JackMidi::physicalPorts (bool readable)
{
    std::vector<PhysicalPort> result;
    const std::lock_guard hold (clientLock);
    if (client == nullptr || serverEnded.load())
        return result;

    const auto flags = JackPortIsPhysical | (readable ? JackPortIsOutput : JackPortIsInput);
    const auto** names =
        jack_get_ports (client, nullptr, JACK_DEFAULT_MIDI_TYPE, static_cast<unsigned> (flags));
    if (names == nullptr)
        return result;

    const auto nameSize = static_cast<size_t> (jack_port_name_size());
    std::string first (nameSize, '\0'), second (nameSize, '\0');
    for (const auto** name = names; *name != nullptr; ++name)
    {
        char* const aliases[] = { first.data(), second.data() };
        const auto* port = jack_port_by_name (client, *name);
        const bool hasAlias = port != nullptr && jack_port_get_aliases (port, aliases) > 0;
        result.push_back ({ *name, hasAlias ? first.c_str() : "" });
    }
    jack_free (names);
    return result;
}

void JackMidi::setPortsChanged (std::function<void()> function)
{
    const std::lock_guard hold (lock);
    portsChanged = std::move (function);
}

void JackMidi::runLater (std::function<void()> task)
{
    {
        const std::lock_guard hold (lock);
        tasks.push_back (std::move (task));
    }
    wake();
}

void JackMidi::wake()
{
    sem_post (&work);
}

void JackMidi::runThread()
{
    setThreadName ("MIDI");
    blockSignals();
    while (! ending.load())
    {
        deliverAll();

        bool arePortsNew = false;
        if (serverEnded.load() && connected.load())
        {
            leaveServer();
            nextAttempt = microsecondsNow() + closeDelay;
            arePortsNew = true;
        }
        else if (! connected.load() && microsecondsNow() >= nextAttempt)
        {
            closeClient();
            connect();
            nextAttempt = microsecondsNow() + retryInterval;
            arePortsNew = connected.load();
        }
        if (const auto notice = portNotice.load(); notice != 0 && microsecondsNow() >= notice + noticeDelay)
            arePortsNew = portNotice.exchange (0) != 0 || arePortsNew;

        std::vector<std::function<void()>> now;
        std::function<void()> tellPorts;
        {
            const std::lock_guard hold (lock);
            hasTried = true;
            now.swap (tasks);
            tellPorts = portsChanged;
        }
        changed.notify_all();
        for (const auto& task : now)
            task();
        if (arePortsNew && tellPorts)
            tellPorts();

        waitForWork();
    }

    const std::lock_guard hold (lock);
    hasEnded = true;
    changed.notify_all();
}

void JackMidi::waitForWork()
{
    auto until = connected.load() ? 0 : nextAttempt;
    if (const auto notice = portNotice.load(); notice != 0)
        until = until == 0 ? notice + noticeDelay : std::min (until, notice + noticeDelay);

    if (until == 0)
        sem_wait (&work);
    else
    {
        timespec time = {};
        time.tv_sec = until / 1000000;
        time.tv_nsec = until % 1000000 * 1000;
        sem_clockwait (&work, CLOCK_MONOTONIC, &time);
    }
    while (sem_trywait (&work) == 0)
        ;
}

void JackMidi::deliverAll()
{
    std::shared_ptr<const Ports> ports;
    {
        const std::lock_guard hold (lock);
        ports = wanted;
    }

    // In turns, so that a busy port does not hold up the others.
    std::vector<uint8_t> scratch;
    for (bool isMore = true; isMore && ! ending.load();)
    {
        isMore = false;
        for (const auto& port : *ports)
            if (port->direction == JackPort::Direction::receiving)
                for (int i = 0; i < 16 && port->deliver (scratch); ++i)
                    isMore = true;
    }
}

void JackMidi::connect()
{
    {
        const std::lock_guard hold (clientLock);
        client = jack_client_open ("TarvNet", JackNoStartServer, nullptr);
        if (client == nullptr)
            return;

        const auto exchange = [] (jack_nframes_t frames, void* self)
        {
            static_cast<JackMidi*> (self)->exchangeAll (frames);
            return 0;
        };
        const auto noticePort = [] (jack_port_id_t, int, void* self)
        {
            static_cast<JackMidi*> (self)->portNotice.store (microsecondsNow());
            static_cast<JackMidi*> (self)->wake();
        };
        const auto noticeEnd = [] (void* self)
        {
            static_cast<JackMidi*> (self)->serverEnded.store (true);
            static_cast<JackMidi*> (self)->wake();
        };
        jack_set_process_callback (client, exchange, this);
        jack_set_port_registration_callback (client, noticePort, this);
        jack_on_shutdown (client, noticeEnd, this);
        microsecondsPerFrame.store (1e6 / jack_get_sample_rate (client));
        if (jack_activate (client) != 0)
        {
            jack_client_close (client);
            client = nullptr;
            return;
        }
        connected.store (true);
    }
    publish();
}

void JackMidi::leaveServer()
{
    const std::lock_guard hold (clientLock);
    connected.store (false);
    const auto leaving = *published;
    for (const auto& port : leaving)
        waitUntilSent (*port.owner);
    replacePublished ({});
    for (const auto& port : leaving)
        port.owner->setLive (false);
}

void JackMidi::closeClient()
{
    const std::lock_guard hold (clientLock);
    if (client != nullptr)
        jack_client_close (client);
    client = nullptr;
    serverEnded.store (false);
}

void JackMidi::unregisterRemoved (const Ports& now)
{
    const std::unordered_set<std::shared_ptr<JackPort>> wantedNow (now.begin(), now.end());
    PublishedPorts staying, leaving;
    for (const auto& port : *published)
        (wantedNow.contains (port.owner) ? staying : leaving).push_back (port);
    if (leaving.empty())
        return;

    for (const auto& port : leaving)
        waitUntilSent (*port.owner);
    replacePublished (std::move (staying));
    for (const auto& port : leaving)
    {
        port.owner->setLive (false);
        jack_port_unregister (client, port.port);
    }
}

void JackMidi::registerAdded (const Ports& now)
{
    auto next = *published;
    bool isAnyConnected = false;
    for (const auto& port : now)
    {
        if (port->isLive())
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
    const auto then = cycles.load() + 2;
    if (isAnyConnected)
        waitUntil ([&] { return cycles.load() >= then; });
}

jack_port_t* JackMidi::registerPort (const JackPort& port)
{
    const bool isSending = port.direction == JackPort::Direction::sending;
    const auto flags = isSending ? JackPortIsOutput : JackPortIsInput;
    auto* registered = jack_port_register (client, port.name.c_str(), JACK_DEFAULT_MIDI_TYPE, flags, 0);
    if (registered == nullptr || port.device.empty())
        return registered;

    const auto* own = jack_port_name (registered);
    const auto* device = port.device.c_str();
    if (jack_connect (client, isSending ? own : device, isSending ? device : own) == 0)
        return registered;
    jack_port_unregister (client, registered);
    return nullptr;
}

void JackMidi::waitUntil (const std::function<bool()>& isTrue) const
{
    const auto limit = microsecondsNow() + 200 * millisecond;
    while (! isTrue() && ! serverEnded.load() && microsecondsNow() < limit)
        std::this_thread::sleep_for (std::chrono::milliseconds (1));
}

void JackMidi::waitUntilSent (const JackPort& port) const
{
    if (port.direction == JackPort::Direction::sending)
        waitUntil ([&] { return port.hasSentAll (cycles.load()); });
}

void JackMidi::replacePublished (PublishedPorts ports)
{
    auto next = std::make_unique<const PublishedPorts> (std::move (ports));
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
    do
    {
        ports = current.load();
        inUse.store (ports);
    } while (ports != current.load());

    bool hasArrived = false;
    const auto now = microsecondsNow();
    const auto cycle = cycles.load();
    if (ports != nullptr)
        for (const auto& port : *ports)
            hasArrived |= port.owner->exchange (jack_port_get_buffer (port.port, frames), now,
                                                microsecondsPerFrame.load(), cycle);
    inUse.store (nullptr);
    cycles.store (cycle + 1);
    if (hasArrived)
        wake();
}

} // namespace platform
