#pragma once

#include "platform/linux/juce/x_desktop.h"
#include "support/WaitFor.h"

#include <string>
// Last, because these headers define macros with common names. If you include this file, link Xtst.
#include <X11/Xutil.h>
#include <X11/extensions/XTest.h>

// Another program on the user's desktop, which can take the keyboard and records the typed keys. Also
// functions that act as the real keyboard and mouse. All of this is for tests with a window manager.
namespace support
{

class OtherProgram
{
public:
    static constexpr auto title = "Another program";

    OtherProgram() :
        display (XOpenDisplay (nullptr)),
        window (XCreateSimpleWindow (display, DefaultRootWindow (display), 900, 50, 600, 900, 0, 0, 0x6080a0))
    {
        XStoreName (display, window, title);
        XSelectInput (display, window, KeyPressMask | ButtonPressMask);
        XMapWindow (display, window);
        XSync (display, False);
    }

    ~OtherProgram() { XCloseDisplay (display); }

    OtherProgram (const OtherProgram&) = delete;
    OtherProgram& operator= (const OtherProgram&) = delete;

    // Gives the keyboard to this program, as when the user begins to work in it. Returns false if the window
    // manager isn't ready for that.
    bool activate() const
    {
        const platform::Desktop desktop;
        constexpr uint32_t askedByUser = 2;
        desktop.request (getId(), desktop.atom ("_NET_ACTIVE_WINDOW"), { askedByUser });
        desktop.finish();
        return waitFor ([this] { return hasKeyboard(); }, std::chrono::seconds (1));
    }

    bool hasKeyboard() const
    {
        Window focused = 0;
        int revert = 0;
        XGetInputFocus (display, &focused, &revert);
        return focused == window;
    }

    platform::WindowId getId() const { return static_cast<platform::WindowId> (window); }

    // Returns what was typed into it since the last call. Return is a line end.
    std::string takeKeys()
    {
        std::string keys;
        XSync (display, False);
        while (XPending (display) > 0)
        {
            XEvent event;
            XNextEvent (display, &event);
            char text[8] = {};
            if (event.type == KeyPress)
                keys.append (text, static_cast<size_t> (
                                       XLookupString (&event.xkey, text, sizeof (text), nullptr, nullptr)));
        }
        for (auto& key : keys)
            key = key == '\r' ? '\n' : key;
        return keys;
    }

private:
    Display* const display;
    const Window window;
};

// Presses a key of the keyboard, such as XK_Return. The window that has the keyboard gets it.
inline void pressRealKey (KeySym key)
{
    auto* display = XOpenDisplay (nullptr);
    for (const int isDown : { True, False })
        XTestFakeKeyEvent (display, XKeysymToKeycode (display, key), isDown, 0);
    XSync (display, False);
    XCloseDisplay (display);
}

// Clicks with a mouse button at this point of the screen.
inline void clickReally (int x, int y, unsigned button = 1)
{
    auto* display = XOpenDisplay (nullptr);
    XTestFakeMotionEvent (display, 0, x, y, 0);
    for (const int isDown : { True, False })
        XTestFakeButtonEvent (display, button, isDown, 0);
    XSync (display, False);
    XCloseDisplay (display);
}

// Minimises a window as the desktop does, for example with a button in its list of windows.
inline void minimise (platform::WindowId window)
{
    auto* display = XOpenDisplay (nullptr);
    XIconifyWindow (display, window, DefaultScreen (display));
    XSync (display, False);
    XCloseDisplay (display);
}

inline void moveMouseReally (int x, int y)
{
    auto* display = XOpenDisplay (nullptr);
    XTestFakeMotionEvent (display, 0, x, y, 0);
    XSync (display, False);
    XCloseDisplay (display);
}

} // namespace support
