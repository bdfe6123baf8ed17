#include "platform/other_windows.h"

#include "platform/linux/program_path.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <memory>
#include <poll.h>
#include <string_view>
#include <xcb/xcb.h>

namespace platform
{

namespace
{

using std::chrono::steady_clock;

struct Free
{
    void operator() (void* block) const { std::free (block); }
};

template <typename Type>
std::unique_ptr<Type, Free> owned (Type* reply)
{
    return std::unique_ptr<Type, Free> (reply);
}

// A connection to the X server for one call. Windows of other programs may go at any moment: a question about
// one that has gone has no answer, and nothing else happens.
class Display
{
public:
    Display() : connection (xcb_connect (nullptr, &screenNumber)) {}

    ~Display() { xcb_disconnect (connection); }

    Display (const Display&) = delete;
    Display& operator= (const Display&) = delete;

    // The window that holds all others; 0 without a display.
    WindowId root() const
    {
        if (xcb_connection_has_error (connection) != 0)
            return 0;
        auto screen = xcb_setup_roots_iterator (xcb_get_setup (connection));
        for (int i = 0; i < screenNumber; ++i)
            xcb_screen_next (&screen);
        return screen.data->root;
    }

    // Directly inside of the window, the front one last.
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

    // The numbers or, with char, the text that a property holds.
    template <typename Item = uint32_t>
    std::vector<Item> property (WindowId window, std::string_view name) const
    {
        constexpr uint32_t mostWords = 16384;
        const auto reply = owned (xcb_get_property_reply (
            connection,
            xcb_get_property (connection, 0, window, atom (name), XCB_GET_PROPERTY_TYPE_ANY, 0, mostWords),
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
            char bytes[32]; // The size of all events on their way.
        } message{};

        message.event.response_type = XCB_CONFIGURE_NOTIFY;
        message.event.event = message.event.window = window;
        message.event.x = static_cast<int16_t> (place.x);
        message.event.y = static_cast<int16_t> (place.y);
        message.event.width = static_cast<uint16_t> (place.width);
        message.event.height = static_cast<uint16_t> (place.height);
        xcb_send_event (connection, 0, window, XCB_EVENT_MASK_STRUCTURE_NOTIFY, message.bytes);

        // Until the server has done it: it may drop what a program leaves behind.
        owned (xcb_get_input_focus_reply (connection, xcb_get_input_focus (connection), nullptr));
    }

    bool waitForEvent (steady_clock::time_point limit) const
    {
        while (owned (xcb_poll_for_event (connection)) == nullptr)
        {
            const auto left = std::chrono::ceil<std::chrono::milliseconds> (limit - steady_clock::now());
            if (left.count() <= 0 || xcb_connection_has_error (connection) != 0)
                return false;
            pollfd server{ xcb_get_file_descriptor (connection), POLLIN, 0 };
            poll (&server, 1, static_cast<int> (left.count()));
        }
        return true;
    }

    // Asks the window manager for something.
    void request (WindowId window, xcb_atom_t type, uint32_t detail) const
    {
        xcb_client_message_event_t message{};
        message.response_type = XCB_CLIENT_MESSAGE;
        message.format = 32;
        message.window = window;
        message.type = type;
        message.data.data32[0] = detail;
        xcb_send_event (connection, 0, root(),
                        XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT,
                        reinterpret_cast<const char*> (&message));
    }

private:
    int screenNumber = 0;
    xcb_connection_t* connection;
};

} // namespace

std::vector<WindowId> childWindows (WindowId parent)
{
    const Display display;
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

    // A window manager puts each top-level window into a frame of its own, and lists the windows themselves.
    auto topLevel = display.property (root, "_NET_CLIENT_LIST");
    if (topLevel.empty())
        topLevel = display.children (root);
    std::erase_if (found, [&] (WindowId window)
                   { return std::find (topLevel.begin(), topLevel.end(), window) == topLevel.end(); });
    return found;
}

WindowDescription describeWindow (WindowId window)
{
    const Display display;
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

    constexpr uint32_t iconic = 3;
    const auto state = display.property (window, "WM_STATE");
    description.minimised = ! state.empty() && state[0] == iconic;
    description.visible = display.isVisible (window);
    description.owned = ! display.property (window, "WM_TRANSIENT_FOR").empty();
    return description;
}

bool activateWindow (WindowId window)
{
    const Display display;
    const auto root = display.root();
    const auto active = display.atom ("_NET_ACTIVE_WINDOW");
    const auto supported = display.property (root, "_NET_SUPPORTED");
    if (window == 0 || std::find (supported.begin(), supported.end(), active) == supported.end())
        return false;

    // Window managers let a program take the front only when the user asks for it, and this is such a case.
    constexpr uint32_t askedByUser = 2;
    display.watchProperties (root);
    display.request (window, active, askedByUser);

    const auto limit = steady_clock::now() + std::chrono::seconds (1);
    while (display.property (root, "_NET_ACTIVE_WINDOW") != std::vector{ window })
        if (! display.waitForEvent (limit))
            return false;
    return true;
}

WindowArea areaOfWindow (WindowId window)
{
    const Display display;
    return display.root() != 0 ? display.area (window) : WindowArea();
}

void announcePlace (WindowId window)
{
    const Display display;
    if (display.root() != 0)
        display.announcePlace (window);
}

} // namespace platform
