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

// Port objects that the tables gave up. Each is deleted when nobody closes it or sends to it and none of its
// deliveries is in progress any more: one that closed its own port must find it alive when it returns.
class RetiredPorts : private Tarv::BTimer::Listener
{
public:
    RetiredPorts();
    ~RetiredPorts() override; // waits for the last users

    // Whoever gives the port up holds it until he has closed it.
    void add (std::shared_ptr<MidiDeviceBase> port);

    // Returns when none of its ports is left. Call without a lock, and hold none of them.
    void waitForPortsOf (const MidiDeviceFactory& family);

private:
    void onTimer (Tarv::BTimer* timer) override;
    bool deleteUnused();

    Mutex lock;
    std::vector<std::shared_ptr<MidiDeviceBase>> ports GUARDED_BY (lock);
    size_t ending GUARDED_BY (lock) = 0; // whose destructors run
    Tarv::BTimer timer;
};

} // namespace Tr
