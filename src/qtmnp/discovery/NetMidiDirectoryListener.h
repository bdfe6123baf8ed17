#pragma once

namespace Tr
{

// Is notified when the discovered peers or the hosts that the user gave have changed. See
// NetMidiManager::directoryListeners.
class NetMidiDirectoryListener
{
public:
    virtual ~NetMidiDirectoryListener() = default;
    virtual void onDirectoryChanged() = 0;
};

} // namespace Tr
