#pragma once

#include "foundation/BTimer.h"
#include "foundation/net/BNetAddress.h"

#include <atomic>
#include <memory>
#include <vector>

// Looks up host names repeatedly, because their addresses change. An answer may take many seconds, so nothing
// waits for the threads that do this. Thread-safe.
class HostLookup : private Tarv::BTimer::Listener
{
public:
    using Addresses = std::vector<Tarv::BNetAddress>;

    HostLookup();
    ~HostLookup() override;

    // Replaces the names to look up. They are looked up at once, after a second, and then every 30 seconds.
    // The second lookup comes so soon because the name server may become reachable only a moment after a
    // cable is plugged in.
    void start (const Addresses& wanted);

    Addresses takeFound();

private:
    void onTimer (Tarv::BTimer*) override;

    struct State;
    const std::shared_ptr<State> state; // a lookup may outlive this object
    std::atomic<bool> isFirst{ true };
    Tarv::BTimer timer;
};
