#include "foundation/system/HotplugWatcherWin.h"

#include "foundation/Singleton.h"
#include "foundation/system/DarkMode.h"

#include <string_view>

namespace Tr
{

static constinit Tarv::Singleton<HotplugWatcherWin> theWatcher{ "HotplugWatcher" };

HotplugWatcher* HotplugWatcher::instance()
{
    return theWatcher.get();
}

HotplugWatcher* HotplugWatcher::getExisting()
{
    return theWatcher.getExisting();
}

HotplugWatcherWin::HotplugWatcherWin (const Delays& delays) : HotplugWatcher (delays) {}

HotplugWatcherWin::~HotplugWatcherWin()
{
    theWatcher.deleted (this);
    Tarv::TMessageWindowThread::destroyWindow (window);
}

bool HotplugWatcherWin::startWatching (int32_t)
{
    const std::lock_guard hold (windowLock);
    if (window == nullptr)
        window = Tarv::TMessageWindowThread::createWindow (this, "HotplugWatcher");
    if (window == nullptr)
        Tarv::debugPrintf (
            2, "HotplugWatcherWin::startWatching: ERROR allocating msg queue for OS notifications!");
    return window != nullptr;
}

void HotplugWatcherWin::stopWatching (int32_t)
{
    HWND unused = nullptr;
    {
        const std::lock_guard hold (windowLock);
        if (! isWatchingAny())
            std::swap (unused, window);
    }
    Tarv::TMessageWindowThread::destroyWindow (unused);
}

void HotplugWatcherWin::onWindowMessage (HWND, UINT message, WPARAM wParam, LPARAM lParam, int32_t& handled)
{
    switch (message)
    {
        case WM_SETTINGCHANGE:
        {
            const auto* what = reinterpret_cast<const char16_t*> (lParam);
            if (what == nullptr || std::u16string_view (what) != u"ImmersiveColorSet")
                break;

            const int32_t dark = Tarv::isSystemDarkMode() ? 1 : 0;
            if (lastDarkMode.exchange (dark) != dark)
                raise (colourScheme);
            break;
        }
        case WM_DISPLAYCHANGE:
            raise (displayChange);
            break;
        case WM_POWERBROADCAST:
            if (wParam == PBT_APMRESUMEAUTOMATIC)
                raise (resume);
            else if (wParam == PBT_APMSUSPEND)
                raise (suspend);
            break;
        case WM_DEVICECHANGE:
            raise (deviceChange);
            handled = 1;
            break;
        default:
            break;
    }
}

} // namespace Tr
