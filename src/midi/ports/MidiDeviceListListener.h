#pragma once

namespace Tr
{

// Hears that ports appeared, vanished or changed their state. See MidiManager::listListeners.
class MidiDeviceListListener
{
public:
    virtual ~MidiDeviceListListener() = default;
    virtual void listChanged() = 0;
};

} // namespace Tr
