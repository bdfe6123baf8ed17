#pragma once

namespace Tr
{

// Hears that the directory knows other peers than before. See NetMidiManager::directoryListeners.
class NetMidiDirectoryListener
{
public:
    virtual ~NetMidiDirectoryListener() = default;
    virtual void onDirectoryChanged() = 0;
};

} // namespace Tr
