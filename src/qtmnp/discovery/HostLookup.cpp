#include "qtmnp/discovery/HostLookup.h"

#include "foundation/BThread.h"
#include "platform/lock.h"

#include <utility>

struct HostLookup::State
{
    Mutex lock;
    Addresses wanted GUARDED_BY (lock);
    Addresses found GUARDED_BY (lock);

    void lookUp (const Addresses& hosts)
    {
        for (const auto& host : hosts)
        {
            Tarv::BNetAddress answer;
            answer.resolve (host.name);
            if (! answer.hasAddress())
                continue;
            const Lock hold (lock);
            std::erase_if (found, [&] (const auto& older)
                           { return older.name == host.name && older.port() == host.port(); });
            found.push_back (answer.withPort (host.port()));
        }
    }
};

HostLookup::HostLookup() : state (std::make_shared<State>()), timer (this, 1000, true, "HostLookup")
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
        const Lock hold (state->lock);
        state->wanted = wanted;
    }
    isFirst = true;
    wanted.empty() ? timer.stop() : timer.start();
}

HostLookup::Addresses HostLookup::takeFound()
{
    const Lock hold (state->lock);
    return std::exchange (state->found, {});
}

void HostLookup::onTimer (Tarv::BTimer*)
{
    timer.interval = isFirst.exchange (false) ? 1000 : 30000;
    Lock hold (state->lock);
    const auto wanted = state->wanted;
    if (wanted.empty())
        timer.stop();
    hold.unlock();
    if (! wanted.empty())
        Tarv::runDetached ("QTNMP Host Lookup", [shared = state, wanted] { shared->lookUp (wanted); });
}
