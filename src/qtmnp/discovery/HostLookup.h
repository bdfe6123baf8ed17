#pragma once

#include "foundation/BTimer.h"
#include "foundation/net/BNetAddress.h"

#include <atomic>
#include <memory>
#include <vector>

// Looks up host names again and again, since their addresses change, on threads that nobody waits for: an
// answer may take many seconds. Any thread may call.
class HostLookup : private Tarv::BTimer::Listener
{
public:
    using Addresses = std::vector<Tarv::BNetAddress>;

    HostLookup();
    ~HostLookup() override;

    // These instead of those before: at once, after a second, when a cable that was just plugged in may lead
    // to a name server, and then every 30.
    void start (const Addresses& wanted);

    Addresses takeFound();

private:
    void onTimer (Tarv::BTimer*) override;

    struct State;
    const std::shared_ptr<State> state; // A look-up may outlive this object.
    std::atomic<bool> isFirst{ true };
    Tarv::BTimer timer;
};
