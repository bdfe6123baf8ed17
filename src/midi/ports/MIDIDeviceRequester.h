#pragma once

namespace Tr
{

// Base of everything that holds aliases and needs the ports behind them, such as routes and bridges. See
// MIDIAlias::addRequester. A requester is never called, only counted.
class MIDIDeviceRequester
{
public:
    MIDIDeviceRequester() = default;

    // Withdraws from every alias. Ports that have no other requester close.
    virtual ~MIDIDeviceRequester();

    MIDIDeviceRequester (const MIDIDeviceRequester&) = delete;
    MIDIDeviceRequester& operator= (const MIDIDeviceRequester&) = delete;
};

} // namespace Tr
