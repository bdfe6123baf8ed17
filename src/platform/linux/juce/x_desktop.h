#pragma once

#include "platform/other_windows.h"

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <poll.h>
#include <string>
#include <string_view>
#include <vector>
#include <xcb/xcb.h>

namespace platform
{

struct FreeReply
{
    void operator() (void* block) const { std::free (block); }
};

template <typename Type>
std::unique_ptr<Type, FreeReply> owned (Type* reply)
{
    return std::unique_ptr<Type, FreeReply> (reply);
}

// A connection to the X server, for one thread. Windows of other programs may disappear at any moment. Then a
// function returns an empty result, and nothing else happens.
class Desktop
{
public:
    Desktop() : connection (xcb_connect (nullptr, &screenNumber)) {}

    ~Desktop() { xcb_disconnect (connection); }

    Desktop (const Desktop&) = delete;
    Desktop& operator= (const Desktop&) = delete;

    // Returns the window that contains all others, or 0 without a display.
    WindowId root() const
    {
        if (xcb_connection_has_error (connection) != 0)
            return 0;
        auto screen = xcb_setup_roots_iterator (xcb_get_setup (connection));
        for (int i = 0; i < screenNumber; ++i)
            xcb_screen_next (&screen);
        return screen.data->root;
    }

    // Returns the windows directly inside this one, the front one last.
    std::vector<WindowId> children (WindowId window) const
    {
        const auto tree =
            owned (xcb_query_tree_reply (connection, xcb_query_tree (connection, window), nullptr));
        if (tree == nullptr)
            return {};
        const auto* first = xcb_query_tree_children (tree.get());
        return { first, first + xcb_query_tree_children_length (tree.get()) };
    }

    bool isVisible (WindowId window) const
    {
        const auto attributes = owned (xcb_get_window_attributes_reply (
            connection, xcb_get_window_attributes (connection, window), nullptr));
        return attributes != nullptr && attributes->map_state == XCB_MAP_STATE_VIEWABLE;
    }

    xcb_atom_t atom (std::string_view name) const
    {
        const auto reply = owned (xcb_intern_atom_reply (
            connection, xcb_intern_atom (connection, 0, static_cast<uint16_t> (name.size()), name.data()),
            nullptr));
        return reply != nullptr ? reply->atom : xcb_atom_t (0);
    }

    // Returns the numbers in a property, or its characters if `Item` is char.
    template <typename Item = uint32_t>
    std::vector<Item> property (WindowId window, std::string_view name) const
    {
        constexpr uint32_t maxWords = 16384;
        const auto reply = owned (xcb_get_property_reply (
            connection,
            xcb_get_property (connection, 0, window, atom (name), XCB_GET_PROPERTY_TYPE_ANY, 0, maxWords),
            nullptr));
        if (reply == nullptr || reply->format != 8 * sizeof (Item))
            return {};
        const auto* first = static_cast<const Item*> (xcb_get_property_value (reply.get()));
        return { first, first + reply->value_len };
    }

    std::string text (WindowId window, std::string_view name) const
    {
        const auto characters = property<char> (window, name);
        return { characters.begin(), characters.end() };
    }

    void setProperty (WindowId window, std::string_view name, xcb_atom_t type, uint32_t value) const
    {
        xcb_change_property (connection, XCB_PROP_MODE_REPLACE, window, atom (name), type, 32, 1, &value);
    }

    bool hasWindowManager() const
    {
        // A window manager that crashes leaves this property behind, but not the window that it names.
        constexpr std::string_view name = "_NET_SUPPORTING_WM_CHECK";
        const auto window = root() != 0 ? property (root(), name) : std::vector<uint32_t>();
        return ! window.empty() && ! property (window[0], name).empty();
    }

    // Whether the window manager has brought the window to the screen.
    bool isShown (WindowId window) const
    {
        constexpr uint32_t normal = 1;
        const auto state = property (window, "WM_STATE");
        return ! state.empty() && state[0] == normal;
    }

    // From now on there is an event whenever a property of the window changes.
    void watchProperties (WindowId window) const
    {
        const uint32_t events = XCB_EVENT_MASK_PROPERTY_CHANGE;
        xcb_change_window_attributes (connection, window, XCB_CW_EVENT_MASK, &events);
    }

    WindowArea area (WindowId window) const
    {
        const auto size =
            owned (xcb_get_geometry_reply (connection, xcb_get_geometry (connection, window), nullptr));
        const auto place = owned (xcb_translate_coordinates_reply (
            connection, xcb_translate_coordinates (connection, window, root(), 0, 0), nullptr));
        if (size == nullptr || place == nullptr)
            return {};
        return { place->dst_x, place->dst_y, size->width, size->height };
    }

    void announcePlace (WindowId window) const
    {
        const auto place = area (window);

        union
        {
            xcb_configure_notify_event_t event;
            char bytes[32]; // the size of every event that is sent
        } message{};

        message.event.response_type = XCB_CONFIGURE_NOTIFY;
        message.event.event = message.event.window = window;
        message.event.x = static_cast<int16_t> (place.x);
        message.event.y = static_cast<int16_t> (place.y);
        message.event.width = static_cast<uint16_t> (place.width);
        message.event.height = static_cast<uint16_t> (place.height);
        xcb_send_event (connection, 0, window, XCB_EVENT_MASK_STRUCTURE_NOTIFY, message.bytes);
        finish();
    }

    // Waits until the server has handled all requests, because it may drop those of a program that
    // disconnects.
    void finish() const
    {
        owned (xcb_get_input_focus_reply (connection, xcb_get_input_focus (connection), nullptr));
    }

    bool waitForEvent (std::chrono::steady_clock::time_point limit) const
    {
        while (owned (xcb_poll_for_event (connection)) == nullptr)
        {
            const auto left =
                std::chrono::ceil<std::chrono::milliseconds> (limit - std::chrono::steady_clock::now());
            if (left.count() <= 0 || xcb_connection_has_error (connection) != 0)
                return false;
            pollfd server{ xcb_get_file_descriptor (connection), POLLIN, 0 };
            poll (&server, 1, static_cast<int> (left.count()));
        }
        return true;
    }

    // Asks the window manager for something.
    void request (WindowId window, xcb_atom_t type, const std::vector<uint32_t>& details) const
    {
        send (root(), window, type, details,
              XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT);
    }

    // Sends a message about `window` to the programs that listen to these events of `receiver`. Without
    // `events`, the message goes to the owner of `receiver`.
    void send (WindowId receiver, WindowId window, xcb_atom_t type, const std::vector<uint32_t>& details,
               uint32_t events) const
    {
        xcb_client_message_event_t message{};
        message.response_type = XCB_CLIENT_MESSAGE;
        message.format = 32;
        message.window = window;
        message.type = type;
        std::copy (details.begin(), details.end(), message.data.data32);
        xcb_send_event (connection, 0, receiver, events, reinterpret_cast<const char*> (&message));
    }

    xcb_connection_t* get() const { return connection; }

    int screen() const { return screenNumber; }

private:
    int screenNumber = 0;
    xcb_connection_t* connection;
};

} // namespace platform
