#include "platform/linux/juce/icon_painter.h"

#include "platform/linux/juce/x_desktop.h"

#include <algorithm>

namespace platform
{

using Picture = NotificationIcon::Picture;

static constexpr uint16_t firstSize = 22; // until the area gives it another one

static uint8_t depthOf (const xcb_screen_t& screen, xcb_visualid_t visual)
{
    for (auto depth = xcb_screen_allowed_depths_iterator (&screen); depth.rem != 0; xcb_depth_next (&depth))
        for (auto known = xcb_depth_visuals_iterator (depth.data); known.rem != 0;
             xcb_visualtype_next (&known))
            if (known.data->visual_id == visual)
                return depth.data->depth;
    return screen.root_depth;
}

WindowId IconPainter::createWindow (WindowId root, xcb_visualid_t visual)
{
    auto screen = xcb_setup_roots_iterator (xcb_get_setup (connection));
    while (screen.data->root != root)
        xcb_screen_next (&screen);
    depth = depthOf (*screen.data, visual);

    const uint32_t events =
        XCB_EVENT_MASK_EXPOSURE | XCB_EVENT_MASK_STRUCTURE_NOTIFY | XCB_EVENT_MASK_BUTTON_PRESS;
    const WindowId window = xcb_generate_id (connection);
    if (depth == 32)
    {
        colours = xcb_generate_id (connection);
        xcb_create_colormap (connection, XCB_COLORMAP_ALLOC_NONE, colours, root, visual);
        const uint32_t values[] = { 0, 0, events, colours }; // transparent background
        xcb_create_window (
            connection, depth, window, root, 0, 0, firstSize, firstSize, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT,
            visual, XCB_CW_BACK_PIXEL | XCB_CW_BORDER_PIXEL | XCB_CW_EVENT_MASK | XCB_CW_COLORMAP, values);
    }
    else
    {
        const uint32_t values[] = { XCB_BACK_PIXMAP_PARENT_RELATIVE, events };
        xcb_create_window (connection, XCB_COPY_FROM_PARENT, window, root, 0, 0, firstSize, firstSize, 0,
                           XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT,
                           XCB_CW_BACK_PIXMAP | XCB_CW_EVENT_MASK, values);
    }

    // GTK's panels give an icon the minimum size in these hints, and don't show an icon without one.
    constexpr uint32_t namesLeastSize = 1 << 4;
    uint32_t hints[18] = { namesLeastSize };
    hints[5] = hints[6] = firstSize;
    xcb_change_property (connection, XCB_PROP_MODE_REPLACE, window, XCB_ATOM_WM_NORMAL_HINTS,
                         XCB_ATOM_WM_SIZE_HINTS, 32, 18, hints);
    return window;
}

void IconPainter::destroyWindow (WindowId window)
{
    xcb_destroy_window (connection, window);
    if (colours != 0)
        xcb_free_colormap (connection, colours);
    colours = 0;
}

Picture scalePicture (const Picture& picture, int width, int height)
{
    Picture scaled{ width, height,
                    std::vector<uint32_t> (static_cast<size_t> (width) * static_cast<size_t> (height)) };
    const double scale =
        std::min (width / std::max (1.0, picture.width * 1.0), height / std::max (1.0, picture.height * 1.0));
    const double left = (width - picture.width * scale) / 2, top = (height - picture.height * scale) / 2;
    const auto range = [scale] (int place, double margin, int limit)
    {
        const int first = static_cast<int> ((place - margin) / scale);
        const int last = static_cast<int> ((place + 1 - margin) / scale);
        return std::pair (std::clamp (first, 0, limit), std::clamp (std::max (last, first + 1), 0, limit));
    };
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
        {
            // The mean of the source pixels under this one.
            const auto [x1, x2] = range (x, left, picture.width);
            const auto [y1, y2] = range (y, top, picture.height);
            uint32_t sums[4] = {}, count = 0;
            for (int sourceY = y1; sourceY < y2; ++sourceY)
                for (int sourceX = x1; sourceX < x2; ++sourceX, ++count)
                    for (int part = 0; part < 4; ++part)
                        sums[part] += picture.pixels[static_cast<size_t> (sourceY * picture.width + sourceX)]
                                          >> (8 * part)
                                      & 0xFF;
            for (int part = 0; part < 4 && count > 0; ++part)
                scaled.pixels[static_cast<size_t> (y * width + x)] |= sums[part] / count << (8 * part);
        }
    return scaled;
}

// Makes each pixel opaque or leaves it out, for a window without transparency. Returns the areas of the
// opaque ones.
static std::vector<xcb_rectangle_t> makeOpaque (Picture& picture)
{
    std::vector<xcb_rectangle_t> areas;
    for (int y = 0; y < picture.height; ++y)
        for (int x = 0; x < picture.width; ++x)
        {
            auto& pixel = picture.pixels[static_cast<size_t> (y * picture.width + x)];
            const uint32_t alpha = pixel >> 24;
            if (alpha < 128)
                continue;
            uint32_t opaque = 0;
            for (const int shift : { 0, 8, 16 })
                opaque |= std::min (255u, (pixel >> shift & 0xFF) * 255 / alpha) << shift;
            pixel = opaque;
            areas.push_back ({ static_cast<int16_t> (x), static_cast<int16_t> (y), 1, 1 });
        }
    return areas;
}

void IconPainter::paint (WindowId window, const Picture& picture) const
{
    const auto size =
        owned (xcb_get_geometry_reply (connection, xcb_get_geometry (connection, window), nullptr));
    if (size == nullptr || depth < 24)
        return;

    auto scaled = scalePicture (picture, size->width, size->height);
    xcb_clear_area (connection, 0, window, 0, 0, 0, 0);
    const xcb_gcontext_t context = xcb_generate_id (connection);
    xcb_create_gc (connection, context, window, 0, nullptr);
    if (depth != 32)
    {
        const auto areas = makeOpaque (scaled);
        xcb_set_clip_rectangles (connection, XCB_CLIP_ORDERING_YX_SORTED, context, 0, 0,
                                 static_cast<uint32_t> (areas.size()), areas.data());
    }
    xcb_put_image (connection, XCB_IMAGE_FORMAT_Z_PIXMAP, window, context, size->width, size->height, 0, 0, 0,
                   depth, static_cast<uint32_t> (scaled.pixels.size() * 4),
                   reinterpret_cast<const uint8_t*> (scaled.pixels.data()));
    xcb_free_gc (connection, context);
}

} // namespace platform
