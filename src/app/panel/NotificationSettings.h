#pragma once

#include "app/panel/WindowCommand.h"
#include "foundation/BString.h"

#include <array>

// A switch for one kind of notices. Its key is stored only while the switch differs from its default.
struct NotificationSwitch
{
    const char* key; // in the section "Current"
    bool isOnByDefault;
    int command; // the command that switches it; 0: there is none
    const char* text;

    bool isOn() const;
    void toggle() const;
};

namespace Notify
{
inline constexpr NotificationSwitch incomingConnection{ "NotifyIncomingConnection", true,
                                                        WindowCommand::noticeIncoming,
                                                        "Accept or reject incoming connection" };
inline constexpr NotificationSwitch connections{ "NotifyConnections", false, WindowCommand::noticeConnected,
                                                 "Notify when connected" };
inline constexpr NotificationSwitch disconnections{ "NotifyDisconnections", true,
                                                    WindowCommand::noticeDisconnected,
                                                    "Notify when disconnected" };
inline constexpr NotificationSwitch tarvBoxes{ "NotifyTarvBoxes", false, WindowCommand::noticeTarvBox,
                                               "Notify available TarvBoxes" };
inline constexpr NotificationSwitch networkDevices{ "NotifyNetworkDevices", false,
                                                    WindowCommand::noticeDevice,
                                                    "Notify available Network Devices" };
inline constexpr NotificationSwitch minimizedToTray{ "NotifyMinimizedToTray", true, 0,
                                                     "Notify when minimizing to task bar" };

// The switches in the menu, in its order.
inline constexpr std::array menu{ incomingConnection, connections, disconnections, tarvBoxes,
                                  networkDevices };
} // namespace Notify

// Call this each time the window was minimised or restored. Returns whether to show the notice about it, or
// to withdraw it. After four calls that return true, the notice is switched off.
bool takeMinimisingNotice();
