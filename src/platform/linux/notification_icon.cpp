#include "platform/notification_icon.h"

#include "platform/linux/icon_painter.h"
#include "platform/linux/x_desktop.h"

#include <atomic>
#include <mutex>
#include <sys/eventfd.h>
#include <thread>
#include <unistd.h>
#include <utility>

namespace platform
{

// The area is the window that owns a selection. It takes the icon's window into itself and maps it there;
// this program never does.
class NotificationIcon::Implementation
{
public:
    explicit Implementation (std::function<void (Event)> onEvent) : report (std::move (onEvent))
    {
        if (root == 0)
            return;
        const uint32_t events = XCB_EVENT_MASK_STRUCTURE_NOTIFY;
        xcb_change_window_attributes (connection, root, XCB_CW_EVENT_MASK, &events);
        findArea();
        thread = std::thread ([this] { run(); });
    }

    ~Implementation()
    {
        isEnding = true;
        wake();
        if (thread.joinable())
            thread.join();
        close (wakeUp);
    }

    Implementation (const Implementation&) = delete;
    Implementation& operator= (const Implementation&) = delete;

    bool show (std::shared_ptr<const Picture> picture)
    {
        const bool isShown = picture != nullptr;
        {
            const std::lock_guard hold (lock);
            wantedPicture = std::move (picture);
        }
        wake();
        return isShown && hasArea;
    }

    void setTooltip (const std::string& text)
    {
        {
            const std::lock_guard hold (lock);
            tooltip = text;
        }
        wake();
    }

private:
    void wake() const { eventfd_write (wakeUp, 1); }

    // --- On the thread --------------------------------------------------------------------------------

    void run()
    {
        while (! isEnding && xcb_connection_has_error (connection) == 0)
        {
            followWishes();
            while (const auto event = owned (xcb_poll_for_event (connection)))
                handle (*event);
            xcb_flush (connection);

            pollfd sources[] = { { xcb_get_file_descriptor (connection), POLLIN, 0 }, { wakeUp, POLLIN, 0 } };
            poll (sources, 2, -1);
            eventfd_t ignored = 0;
            if (sources[1].revents != 0)
                eventfd_read (wakeUp, &ignored);
        }
        if (! isEnding && hasArea.exchange (false))
            report (Event::areaChanged);
    }

    void followWishes()
    {
        std::string text;
        std::shared_ptr<const Picture> picture;
        {
            const std::lock_guard hold (lock);
            text = tooltip;
            picture = wantedPicture;
        }
        if (area == 0 || picture == nullptr)
            return removeWindow();

        if (window == 0)
            dock (text);
        if (text != shownTooltip)
            setName (text);
        if (picture != shownPicture)
        {
            shownPicture = picture;
            paint();
        }
    }

    void findArea()
    {
        const auto owner = owned (xcb_get_selection_owner_reply (
            connection, xcb_get_selection_owner (connection, selection), nullptr));
        area = owner != nullptr ? owner->owner : 0;
        if (area != 0)
        {
            const uint32_t events = XCB_EVENT_MASK_STRUCTURE_NOTIFY; // Its end.
            xcb_change_window_attributes (connection, area, XCB_CW_EVENT_MASK, &events);
        }
        hasArea = area != 0;
    }

    void areaHasChanged()
    {
        removeWindow();
        findArea();
        report (Event::areaChanged);
    }

    void dock (const std::string& text)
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
    void setName (const std::string& text)
    {
        shownTooltip = text;
        xcb_change_property (connection, XCB_PROP_MODE_REPLACE, window, desktop.atom ("_NET_WM_NAME"),
                             desktop.atom ("UTF8_STRING"), 8, static_cast<uint32_t> (text.size()),
                             text.data());
        xcb_change_property (connection, XCB_PROP_MODE_REPLACE, window, XCB_ATOM_WM_NAME, XCB_ATOM_STRING, 8,
                             static_cast<uint32_t> (text.size()), text.data());
    }

    void removeWindow()
    {
        if (const auto leaving = std::exchange (window, 0); leaving != 0)
            painter.destroyWindow (leaving);
        shownPicture = nullptr;
    }

    void paint()
    {
        if (shownPicture != nullptr)
            painter.paint (window, *shownPicture);
    }

    void handle (const xcb_generic_event_t& event)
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

    void press (const xcb_button_press_event_t& event)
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

    const std::function<void (Event)> report;
    const Desktop desktop;
    xcb_connection_t* const connection = desktop.get();
    const WindowId root = desktop.root();
    IconPainter painter{ connection };
    const xcb_atom_t selection =
        root != 0 ? desktop.atom ("_NET_SYSTEM_TRAY_S" + std::to_string (desktop.screen())) : 0;
    const xcb_atom_t manager = root != 0 ? desktop.atom ("MANAGER") : 0;

    WindowId area = 0, window = 0;
    std::shared_ptr<const Picture> shownPicture;
    std::string shownTooltip;
    uint8_t lastButton = 0;
    uint32_t lastPress = 0;

    const int wakeUp = eventfd (0, EFD_CLOEXEC | EFD_NONBLOCK);
    std::atomic<bool> isEnding{ false }, hasArea{ false };
    std::mutex lock; // Guards the next two.
    std::shared_ptr<const Picture> wantedPicture;
    std::string tooltip;
    std::thread thread;
};

NotificationIcon::NotificationIcon (std::function<void (Event)> onEvent) :
    implementation (std::make_unique<Implementation> (std::move (onEvent)))
{
}

NotificationIcon::~NotificationIcon() = default;

bool NotificationIcon::show (std::shared_ptr<const Picture> picture)
{
    return implementation->show (std::move (picture));
}

void NotificationIcon::setTooltip (const std::string& text)
{
    implementation->setTooltip (text);
}

} // namespace platform
