#include "midi/ports/RetiredPorts.h"

#include "foundation/WaitForEnd.h"
#include "midi/ports/MidiDeviceBase.h"
#include "platform/lock.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace Tr
{

RetiredPorts::RetiredPorts() : timer (this, 20, false, "RetiredPorts") {}

RetiredPorts::~RetiredPorts()
{
    timer.stopAndWait();
    Tarv::waitForEnd ("MIDI ports that are still in use", [this] { return deleteUnused(); });
}

void RetiredPorts::add (std::shared_ptr<MidiDeviceBase> port)
{
    port->close();
    {
        const Lock hold (lock);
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
    const Lock hold (lock);
    const auto firstUnused =
        std::partition (ports.begin(), ports.end(),
                        [] (const auto& port) { return port.use_count() > 1 || port->isInUse(); });
    unused.assign (std::make_move_iterator (firstUnused), std::make_move_iterator (ports.end()));
    ports.erase (firstUnused, ports.end());
    return ports.empty();
}

} // namespace Tr
