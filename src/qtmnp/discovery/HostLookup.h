#pragma once

#include "foundation/BTimer.h"
#include "foundation/net/BNetAddress.h"

#include <memory>
#include <vector>

// Looks up host names that had no address, again and again, on a thread of its own: an answer may take
// seconds. Any thread may call.
class HostLookup : private Tarv::BTimer::Listener
{
public:
    using Addresses = std::vector<Tarv::BNetAddress>;

    HostLookup();
    ~HostLookup() override;

    // These instead of those before: in a second, then every 30.
    void start (const Addresses& wanted);

    Addresses takeFound();

private:
    void onTimer (Tarv::BTimer*) override;

    struct State;
    const std::shared_ptr<State> state; // A lookup that takes too long outlives this object.
    Tarv::BTimer timer;
};
