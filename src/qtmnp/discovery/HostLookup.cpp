#include "qtmnp/discovery/HostLookup.h"

#include <algorithm>
#include <mutex>
#include <utility>

struct HostLookup::State
{
    std::mutex lock;
    Addresses wanted, found;
};

HostLookup::HostLookup() :
    state (std::make_shared<State>()),
    timer ("QTNMP Host Lookup", this, 1000, true, "HostLookup")
{
    timer.firstDelay = 10;
    timer.catchUp = false;
}

HostLookup::~HostLookup()
{
    timer.stopAndWait();
}

void HostLookup::start (const Addresses& wanted)
{
    {
        const std::lock_guard hold (state->lock);
        state->wanted = wanted;
    }
    isFirst = true;
    wanted.empty() ? timer.stop() : timer.start();
}

HostLookup::Addresses HostLookup::takeFound()
{
    const std::lock_guard hold (state->lock);
    return std::exchange (state->found, {});
}

void HostLookup::onTimer (Tarv::BTimer*)
{
    timer.interval = isFirst.exchange (false) ? 1000 : 30000;
    const auto shared = state;
    std::unique_lock hold (shared->lock);
    const auto wanted = shared->wanted;
    if (wanted.empty())
        timer.stop();
    hold.unlock();

    // From here on this object may be gone.
    for (const auto& host : wanted)
    {
        Tarv::BNetAddress answer;
        answer.resolve (host.name);
        if (! answer.hasAddress())
            continue;
        hold.lock();
        std::erase (shared->wanted, host);
        shared->found.push_back (answer.withPort (host.port()));
        hold.unlock();
    }
}
