#pragma once

namespace Tr
{

// Called when ports appear, vanish, close unexpectedly, lose their line or get it back, and when no port has
// to be retried any more. For other openings and closings, see MidiManagerDeviceControlListener. See
// MidiManager::listListeners.
class MidiDeviceListListener
{
public:
    virtual ~MidiDeviceListListener() = default;
    virtual void listChanged() = 0;
};

} // namespace Tr
