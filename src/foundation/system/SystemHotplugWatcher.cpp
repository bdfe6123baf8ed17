#include "foundation/system/SystemHotplugWatcher.h"

#include "foundation/Singleton.h"
#include "foundation/system/DarkMode.h"

#include <string_view>

namespace Tr
{

static constinit Tarv::Singleton<SystemHotplugWatcher> theWatcher{ "HotplugWatcher" };

HotplugWatcher* HotplugWatcher::instance()
{
    return theWatcher.get();
}

HotplugWatcher* HotplugWatcher::getExisting()
{
    return theWatcher.getExisting();
}

SystemHotplugWatcher::SystemHotplugWatcher (const Delays& delays) : HotplugWatcher (delays) {}

SystemHotplugWatcher::~SystemHotplugWatcher()
{
    theWatcher.deleted (this);
    Tarv::TMessageWindowThread::destroyWindow (window);
}

bool SystemHotplugWatcher::startWatching (int32_t)
{
    const std::lock_guard hold (windowLock);
    if (window == nullptr)
        window = Tarv::TMessageWindowThread::createWindow (this, "HotplugWatcher");
    if (window == nullptr)
        Tarv::debugPrintf (
            2, "SystemHotplugWatcher::startWatching: ERROR allocating msg queue for OS notifications!");
    return window != nullptr;
}

void SystemHotplugWatcher::stopWatching (int32_t)
{
    platform::MessageWindow unused = nullptr;
    {
        const std::lock_guard hold (windowLock);
        if (! isWatchingAny())
            std::swap (unused, window);
    }
    Tarv::TMessageWindowThread::destroyWindow (unused);
}

void SystemHotplugWatcher::onWindowMessage (platform::MessageWindow, uint32_t message, uintptr_t detail,
                                            intptr_t extra, int32_t& handled)
{
    switch (message)
    {
        case platform::settingChanged:
        {
            const auto* what = reinterpret_cast<const char16_t*> (extra);
            if (what == nullptr || std::u16string_view (what) != u"ColourScheme")
                break;

            const int32_t dark = Tarv::isSystemDarkMode() ? 1 : 0;
            if (lastDarkMode.exchange (dark) != dark)
                raise (colourScheme);
            break;
        }
        case platform::displaysChanged:
            raise (displayChange);
            break;
        case platform::powerChanged:
            if (detail == platform::resumed)
                raise (resume);
            else if (detail == platform::suspending)
                raise (suspend);
            break;
        case platform::devicesChanged:
            raise (deviceChange);
            handled = 1;
            break;
        default:
            break;
    }
}

} // namespace Tr
