#pragma once

namespace Tr
{

// Called when ports appear, vanish or change their state. See MidiManager::listListeners.
class MidiDeviceListListener
{
public:
    virtual ~MidiDeviceListListener() = default;
    virtual void listChanged() = 0;
};

} // namespace Tr
