#pragma once

#include "foundation/BTimer.h"
#include "platform/lock.h"

#include <memory>
#include <vector>

namespace Tr
{

class MidiDeviceBase;

// Port objects that the tables gave up. Each is deleted when nobody sends to it and none of its deliveries
// is in progress any more: one that closed its own port must find it alive when it returns.
class RetiredPorts : private Tarv::BTimer::Listener
{
public:
    RetiredPorts();
    ~RetiredPorts() override; // waits for the last users

    // Closes the port. Call without a lock.
    void add (std::shared_ptr<MidiDeviceBase> port);

private:
    void onTimer (Tarv::BTimer* timer) override;
    bool deleteUnused();

    Mutex lock;
    std::vector<std::shared_ptr<MidiDeviceBase>> ports GUARDED_BY (lock);
    Tarv::BTimer timer;
};

} // namespace Tr
