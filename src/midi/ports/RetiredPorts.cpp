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
    {
        const Lock hold (lock);
        ports.push_back (std::move (port));
    }
    timer.start();
}

void RetiredPorts::waitForPortsOf (const MidiDeviceFactory& family)
{
    const auto isGone = [&]
    {
        deleteUnused();
        const Lock hold (lock);
        return ending == 0
               && std::none_of (ports.begin(), ports.end(),
                                [&] (const auto& port) { return port->getDescriptor()->factory == &family; });
    };
    Tarv::waitForEnd ("MIDI ports whose family leaves", isGone);
}

void RetiredPorts::onTimer (Tarv::BTimer*)
{
    if (! deleteUnused())
        timer.start();
}

// Deletes the ports that aren't used any more. Returns whether none is left.
bool RetiredPorts::deleteUnused()
{
    std::vector<std::shared_ptr<MidiDeviceBase>> unused;
    {
        const Lock hold (lock);
        const auto firstUnused =
            std::partition (ports.begin(), ports.end(),
                            [] (const auto& port) { return port.use_count() > 1 || port->isInUse(); });
        unused.assign (std::make_move_iterator (firstUnused), std::make_move_iterator (ports.end()));
        ports.erase (firstUnused, ports.end());
        ending += unused.size();
    }
    const auto count = unused.size();
    unused.clear();
    const Lock hold (lock);
    ending -= count;
    return ports.empty() && ending == 0;
}

} // namespace Tr
