#include "platform/linux/juce/embedded_icon.h"

#include <utility>

namespace platform
{

EmbeddedIcon::EmbeddedIcon (std::function<void (Event)> onEvent) : report (std::move (onEvent))
{
    if (root == 0)
        return;
    const uint32_t events = XCB_EVENT_MASK_STRUCTURE_NOTIFY;
    xcb_change_window_attributes (connection, root, XCB_CW_EVENT_MASK, &events);
    findArea();
}

int EmbeddedIcon::getSocket() const
{
    return xcb_connection_has_error (connection) == 0 ? xcb_get_file_descriptor (connection) : -1;
}

bool EmbeddedIcon::handleEvents()
{
    if (root == 0)
        return false;
    while (const auto event = owned (xcb_poll_for_event (connection)))
        handle (*event);
    xcb_flush (connection);
    if (getSocket() < 0 && std::exchange (area, 0) != 0)
        hasChanged = true;
    return std::exchange (hasChanged, false);
}

void EmbeddedIcon::show (const std::shared_ptr<const Picture>& picture, const std::string& tooltip)
{
    if (area == 0 || picture == nullptr)
        return removeWindow();

    if (window == 0)
        dock (tooltip);
    if (tooltip != shownTooltip)
        setName (tooltip);
    if (picture != shownPicture)
    {
        shownPicture = picture;
        paint();
    }
}

void EmbeddedIcon::findArea()
{
    const auto owner = owned (
        xcb_get_selection_owner_reply (connection, xcb_get_selection_owner (connection, selection), nullptr));
    area = owner != nullptr ? owner->owner : 0;
    if (area != 0)
    {
        const uint32_t events = XCB_EVENT_MASK_STRUCTURE_NOTIFY; // reports the end of the area
        xcb_change_window_attributes (connection, area, XCB_CW_EVENT_MASK, &events);
    }
}

void EmbeddedIcon::areaHasChanged()
{
    removeWindow();
    findArea();
    hasChanged = true;
}

void EmbeddedIcon::dock (const std::string& text)
{
    const auto visuals = desktop.property (area, "_NET_SYSTEM_TRAY_VISUAL");
    window = painter.createWindow (root, visuals.empty() ? 0 : visuals[0]);
    setName (text);
    static constexpr char names[] = "tarvnetwork\0Tarv Network"; // of the instance and of the class
    xcb_change_property (connection, XCB_PROP_MODE_REPLACE, window, XCB_ATOM_WM_CLASS, XCB_ATOM_STRING, 8,
                         sizeof names, names);
    const auto embedding = desktop.atom ("_XEMBED_INFO");
    const uint32_t wantsToBeMapped[] = { 0, 1 };
    xcb_change_property (connection, XCB_PROP_MODE_REPLACE, window, embedding, embedding, 32, 2,
                         wantsToBeMapped);

    constexpr uint32_t requestDock = 0;
    desktop.send (area, area, desktop.atom ("_NET_SYSTEM_TRAY_OPCODE"),
                  { XCB_CURRENT_TIME, requestDock, window }, XCB_EVENT_MASK_NO_EVENT);
}

// Desktops show the name of the window as the tooltip.
void EmbeddedIcon::setName (const std::string& text)
{
    shownTooltip = text;
    xcb_change_property (connection, XCB_PROP_MODE_REPLACE, window, desktop.atom ("_NET_WM_NAME"),
                         desktop.atom ("UTF8_STRING"), 8, static_cast<uint32_t> (text.size()), text.data());
    xcb_change_property (connection, XCB_PROP_MODE_REPLACE, window, XCB_ATOM_WM_NAME, XCB_ATOM_STRING, 8,
                         static_cast<uint32_t> (text.size()), text.data());
}

void EmbeddedIcon::removeWindow()
{
    if (const auto leaving = std::exchange (window, 0); leaving != 0)
        painter.destroyWindow (leaving);
    shownPicture = nullptr;
}

void EmbeddedIcon::paint()
{
    if (shownPicture != nullptr)
        painter.paint (window, *shownPicture);
}

void EmbeddedIcon::handle (const xcb_generic_event_t& event)
{
    switch (event.response_type & 0x7F)
    {
        case XCB_EXPOSE:
        case XCB_CONFIGURE_NOTIFY:
            return paint();
        case XCB_BUTTON_PRESS:
            return press (reinterpret_cast<const xcb_button_press_event_t&> (event));
        case XCB_CLIENT_MESSAGE:
        {
            const auto& message = reinterpret_cast<const xcb_client_message_event_t&> (event);
            if (message.type == manager && message.data.data32[1] == selection)
                areaHasChanged();
            return;
        }
        case XCB_DESTROY_NOTIFY:
            if (const auto gone = reinterpret_cast<const xcb_destroy_notify_event_t&> (event).window;
                gone != 0 && (gone == area || gone == window))
                areaHasChanged();
            return;
        case XCB_REPARENT_NOTIFY:
        {
            const auto& move = reinterpret_cast<const xcb_reparent_notify_event_t&> (event);
            if (move.window == window && move.parent == root)
                areaHasChanged();
            return;
        }
        default:
            return;
    }
}

void EmbeddedIcon::press (const xcb_button_press_event_t& event)
{
    enum Button : uint8_t
    {
        left = 1,
        right = 3
    };

    if (event.detail != left && event.detail != right)
        return;

    constexpr uint32_t doublePressTime = 400;
    const bool isSecond = event.detail == lastButton && event.time - lastPress < doublePressTime;
    lastButton = isSecond ? uint8_t (0) : event.detail;
    lastPress = event.time;
    if (event.detail == left)
        report (isSecond ? Event::leftDoublePress : Event::leftPress);
    else
        report (isSecond ? Event::rightDoublePress : Event::rightPress);
}

} // namespace platform
