#include "platform/other_windows.h"

#include "platform/linux/juce/x_desktop.h"
#include "platform/linux/system/program_path.h"

#include <algorithm>
#include <chrono>

namespace platform
{

using std::chrono::steady_clock;

std::vector<WindowId> childWindows (WindowId parent)
{
    const Desktop display;
    const auto root = display.root();
    std::vector<WindowId> found;
    for (auto waiting = display.children (parent != 0 ? parent : root); ! waiting.empty();)
    {
        found.push_back (waiting.back());
        waiting.pop_back();
        const auto inside = display.children (found.back());
        waiting.insert (waiting.end(), inside.begin(), inside.end());
    }
    if (parent != 0)
        return found;

    // A window manager puts each top-level window into a frame of its own. This property lists the windows
    // themselves.
    auto topLevel = display.property (root, "_NET_CLIENT_LIST");
    if (topLevel.empty())
        topLevel = display.children (root);
    std::erase_if (found, [&] (WindowId window)
                   { return std::find (topLevel.begin(), topLevel.end(), window) == topLevel.end(); });
    return found;
}

static bool isMinimised (const Desktop& display, WindowId window)
{
    const auto states = display.property (window, "_NET_WM_STATE");
    return ! states.empty()
           && std::find (states.begin(), states.end(), display.atom ("_NET_WM_STATE_HIDDEN")) != states.end();
}

bool isMinimised (WindowId window)
{
    return isMinimised (Desktop(), window);
}

bool isIcon (WindowId window)
{
    constexpr uint32_t iconic = 3;
    const Desktop display;
    const auto state = display.property (window, "WM_STATE");
    return isMinimised (display, window) && ! state.empty() && state[0] == iconic;
}

WindowDescription describeWindow (WindowId window)
{
    const Desktop display;
    WindowDescription description;

    // The name of the program's instance, then that of the class, each with a NUL behind it.
    const auto names = display.text (window, "WM_CLASS");
    if (const auto end = names.find ('\0'); end != std::string::npos)
        description.className = names.c_str() + end + 1;

    description.title = display.text (window, "_NET_WM_NAME");
    if (description.title.empty())
        description.title = display.text (window, "WM_NAME");

    if (const auto process = display.property (window, "_NET_WM_PID"); ! process.empty())
        description.program = programPathOf (std::to_string (process[0]));

    description.minimised = isMinimised (display, window);
    description.visible = display.isVisible (window);
    description.owned = ! display.property (window, "WM_TRANSIENT_FOR").empty();
    return description;
}

bool activateWindow (WindowId window)
{
    const Desktop display;
    const auto root = display.root();
    const auto active = display.atom ("_NET_ACTIVE_WINDOW");
    const auto supported = display.property (root, "_NET_SUPPORTED");
    if (window == 0 || std::find (supported.begin(), supported.end(), active) == supported.end())
        return false;

    // Window managers let a program take the front only when the user asks for it, and this is such a case.
    constexpr uint32_t askedByUser = 2;
    display.watchProperties (root);
    display.request (window, active, { askedByUser });

    const auto limit = steady_clock::now() + std::chrono::seconds (1);
    while (display.property (root, "_NET_ACTIVE_WINDOW") != std::vector{ window })
        if (! display.waitForEvent (limit))
            return false;
    return true;
}

WindowId windowWithKeyboard()
{
    const Desktop display;
    if (display.root() == 0)
        return 0;
    const auto focus =
        owned (xcb_get_input_focus_reply (display.get(), xcb_get_input_focus (display.get()), nullptr));
    const bool isNone =
        focus == nullptr || focus->focus == XCB_INPUT_FOCUS_POINTER_ROOT || focus->focus == display.root();
    return isNone ? 0 : focus->focus;
}

void giveKeyboardTo (WindowId window)
{
    const Desktop display;
    if (display.root() == 0)
        return;
    xcb_set_input_focus (display.get(), XCB_INPUT_FOCUS_PARENT, window, XCB_CURRENT_TIME);
    display.finish();
}

WindowArea areaOfWindow (WindowId window)
{
    const Desktop display;
    return display.root() != 0 ? display.area (window) : WindowArea();
}

void announcePlace (WindowId window)
{
    const Desktop display;
    if (display.root() != 0)
        display.announcePlace (window);
}

} // namespace platform
