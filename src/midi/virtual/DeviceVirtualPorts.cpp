#include "midi/virtual/DeviceVirtualPorts.h"

#include "midi/virtual/ZMIDIFactory.h"

namespace Tr
{

using Tarv::BString;

DeviceVirtualPorts& DeviceVirtualPorts::instance()
{
    static DeviceVirtualPorts ports;
    return ports;
}

bool DeviceVirtualPorts::addPortPair (const BString& name, bool reportErrors)
{
    uint32_t number = 0;
    const bool isThere = ZMIDIFactory::instance()->addPort (name, name, reportErrors, &number);
    if (number != 0)
    {
        const std::lock_guard hold (lock);
        ports[ZMIDIFactory::cutPortName (name)] = number;
    }
    return isThere;
}

bool DeviceVirtualPorts::removePortPair (const BString& name)
{
    uint32_t number = 0;
    {
        const std::lock_guard hold (lock);
        const auto made = ports.extract (ZMIDIFactory::cutPortName (name));
        if (made.empty())
            return false;
        number = made.mapped();
    }
    return ZMIDIFactory::instance()->removePortByNumber (number);
}

} // namespace Tr
