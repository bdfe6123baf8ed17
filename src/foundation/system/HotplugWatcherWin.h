#pragma once

#include "foundation/system/HotplugWatcher.h"
#include "foundation/system/TMessageWindowThread.h"

namespace Tr
{

// Hears of changes through a hidden window, which exists while any kind is watched.
class HotplugWatcherWin final : public HotplugWatcher, private Tarv::TWndMessageListener
{
public:
    explicit HotplugWatcherWin (const Delays& delays = {});
    ~HotplugWatcherWin() override;

private:
    bool startWatching (int32_t kind) override;
    void stopWatching (int32_t kind) override;
    void onWindowMessage (HWND window, UINT message, WPARAM wParam, LPARAM lParam, int32_t& handled) override;

    std::mutex windowLock;
    HWND window = nullptr;
    std::atomic<int32_t> lastDarkMode{ -1 }; // -1 not known yet, 0 light, 1 dark
};

} // namespace Tr
