#pragma once

namespace Tr
{

// Called when ports appear, vanish, close unexpectedly, lose their line or get it back, when no port has to
// be retried any more, and when other network devices are expected back. For other openings and closings, see
// MidiManagerDeviceControlListener. See MidiManager::listListeners.
class MidiDeviceListListener
{
public:
    virtual ~MidiDeviceListListener() = default;
    virtual void listChanged() = 0;
};

} // namespace Tr
