#pragma once

#include "platform/notification_icon.h"
#include "platform/other_windows.h"

#include <xcb/xcb.h>

namespace platform
{

// Creates the window of an icon and paints it as the notification area can show it: with all shades of
// transparency, or on the area's own background.
class IconPainter
{
public:
    explicit IconPainter (xcb_connection_t* server) : connection (server) {}

    // `visual` is the one that the area asks for, or 0.
    WindowId createWindow (WindowId root, xcb_visualid_t visual);
    void destroyWindow (WindowId window);

    void paint (WindowId window, const NotificationIcon::Picture& picture) const;

private:
    xcb_connection_t* const connection;
    uint8_t depth = 0; // bits of a pixel
    xcb_colormap_t colours = 0;
};

// Returns the picture scaled to fit into this size, in the middle.
NotificationIcon::Picture scalePicture (const NotificationIcon::Picture& picture, int width, int height);

} // namespace platform
