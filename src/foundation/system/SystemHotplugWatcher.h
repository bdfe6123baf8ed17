#pragma once

#include "foundation/system/HotplugWatcher.h"
#include "foundation/system/TMessageWindowThread.h"

namespace Tr
{

// Hears of changes through a hidden window, which exists while any kind is watched.
class SystemHotplugWatcher final : public HotplugWatcher, private Tarv::TWndMessageListener
{
public:
    explicit SystemHotplugWatcher (const Delays& delays = {});
    ~SystemHotplugWatcher() override;

private:
    bool startWatching (int32_t kind) override;
    void stopWatching (int32_t kind) override;
    void onWindowMessage (platform::MessageWindow window, uint32_t message, uintptr_t detail, intptr_t extra,
                          int32_t& handled) override;

    std::mutex windowLock;
    platform::MessageWindow window = nullptr;
    std::atomic<int32_t> lastDarkMode{ -1 }; // -1 not known yet, 0 light, 1 dark
};

} // namespace Tr
