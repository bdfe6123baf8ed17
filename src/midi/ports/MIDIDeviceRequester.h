#pragma once

namespace Tr
{

// Base of whatever holds aliases and needs the ports behind them: routes, actions, bridges. See
// MIDIAlias::addRequester. It is never called, it only counts.
class MIDIDeviceRequester
{
public:
    MIDIDeviceRequester() = default;

    // Withdraws from every alias, so that ports that nobody else needs are closed.
    virtual ~MIDIDeviceRequester();

    MIDIDeviceRequester (const MIDIDeviceRequester&) = delete;
    MIDIDeviceRequester& operator= (const MIDIDeviceRequester&) = delete;
};

} // namespace Tr
