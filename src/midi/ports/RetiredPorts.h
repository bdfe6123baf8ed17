#pragma once

#include "foundation/BTimer.h"
#include "platform/lock.h"

#include <cstddef>
#include <memory>
#include <vector>

namespace Tr
{

class MidiDeviceBase;
class MidiDeviceFactory;

// Port objects that were removed from the tables. Each is deleted when no thread closes it or sends to it,
// and none of its deliveries is in progress. So a delivery that has closed its own port still finds the port
// alive when it returns.
class RetiredPorts : private Tarv::BTimer::Listener
{
public:
    RetiredPorts();
    ~RetiredPorts() override; // waits for the last users

    // The caller must keep a pointer to the port until it has closed the port.
    void add (std::shared_ptr<MidiDeviceBase> port);

    // Returns when none of the family's ports is left. Call this without a lock, and without a pointer to
    // such a port.
    void waitForPortsOf (const MidiDeviceFactory& family);

private:
    void onTimer (Tarv::BTimer* timer) override;
    bool deleteUnused();

    Mutex lock;
    std::vector<std::shared_ptr<MidiDeviceBase>> ports GUARDED_BY (lock);
    size_t ending GUARDED_BY (lock) = 0; // ports whose destructors are running
    Tarv::BTimer timer;
};

} // namespace Tr
