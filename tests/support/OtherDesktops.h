#pragma once

#include "platform/linux/juce/x_desktop.h"

#include <atomic>
#include <chrono>
#include <map>
#include <thread>

namespace support
{

// Sets what a desktop publishes for all programs, such as "Xft.dpi:\t144\n".
inline void setResources (const std::string& lines)
{
    const platform::Desktop desktop;
    xcb_change_property (desktop.get(), XCB_PROP_MODE_REPLACE, desktop.root(),
                         desktop.atom ("RESOURCE_MANAGER"), XCB_ATOM_STRING, 8,
                         static_cast<uint32_t> (lines.size()), lines.data());
    desktop.finish();
}

// A small window manager that replaces IceWM, and behaves as GNOME or KDE where they differ from it. While it
// runs, OtherProgram plays the part of a program that doesn't use X. Then X reports only that a window of the
// window manager is active, or none.
class OtherDesktop
{
public:
    enum Kind
    {
        // A minimised window stays mapped. A new window that doesn't take the keyboard appears behind the
        // active one.
        gnome,
        kde // No window is published as the active one while the user works in a program without X.
    };

    explicit OtherDesktop (Kind desktopKind);
    ~OtherDesktop();

    OtherDesktop (const OtherDesktop&) = delete;
    OtherDesktop& operator= (const OtherDesktop&) = delete;

private:
    using WindowId = platform::WindowId;
    using Clock = std::chrono::steady_clock;

    struct Client
    {
        // When the window is shown; max: no such time is set.
        Clock::time_point appears = Clock::time_point::max();
        bool isMinimised = false;
        // The number of unmaps by this window manager whose events haven't arrived yet.
        int unmaps = 0;
    };

    void run();
    void handle (xcb_generic_event_t& event);
    void handle (const xcb_client_message_event_t& request);
    void startToShow (WindowId window);
    void show (WindowId window);
    void restore (WindowId window);
    void minimise (WindowId window);
    void hide (WindowId window);
    void forget (WindowId window);
    void chooseWorkspace (bool isFirst);

    void activate (WindowId window);
    void raise (WindowId window);
    void setState (WindowId window, uint32_t state);
    void listClients();

    const Kind kind;
    const platform::Desktop desktop;
    const WindowId own; // of the window manager itself
    std::map<WindowId, Client> clients;
    WindowId active = 0;
    std::atomic<bool> ends{ false };
    std::thread thread;
};

} // namespace support
