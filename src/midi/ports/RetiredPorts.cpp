#include "midi/ports/RetiredPorts.h"

#include "foundation/ErrorMessageCallback.h"
#include "midi/ports/MidiDeviceBase.h"

#include <algorithm>
#include <chrono>
#include <iterator>
#include <thread>
#include <utility>

namespace Tr
{

namespace
{

constexpr int lookAgain = 20; // ms

}

RetiredPorts::RetiredPorts() : timer (this, lookAgain, false, "RetiredPorts") {}

RetiredPorts::~RetiredPorts()
{
    timer.stopAndWait();
    for (int tries = 0; ! deleteUnused(); ++tries)
    {
        if (tries == 100)
        {
            // Whoever still uses them finds them alive.
            Tarv::debugPrintf (2, "%d MIDI ports are still in use.", static_cast<int> (ports.size()));
            new std::vector (std::move (ports));
            return;
        }
        std::this_thread::sleep_for (std::chrono::milliseconds (lookAgain));
    }
}

void RetiredPorts::add (std::shared_ptr<MidiDeviceBase> port)
{
    port->close();
    {
        const std::lock_guard hold (lock);
        ports.push_back (std::move (port));
    }
    if (! deleteUnused())
        timer.start();
}

void RetiredPorts::onTimer (Tarv::BTimer*)
{
    if (! deleteUnused())
        timer.start();
}

// True when none is left.
bool RetiredPorts::deleteUnused()
{
    std::vector<std::shared_ptr<MidiDeviceBase>> unused; // deleted after the lock was left
    const std::lock_guard hold (lock);
    const auto firstUnused =
        std::partition (ports.begin(), ports.end(),
                        [] (const auto& port) { return port.use_count() > 1 || port->isInUse(); });
    unused.assign (std::make_move_iterator (firstUnused), std::make_move_iterator (ports.end()));
    ports.erase (firstUnused, ports.end());
    return ports.empty();
}

} // namespace Tr
