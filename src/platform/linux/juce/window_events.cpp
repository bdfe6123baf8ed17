#include "platform/window_events.h"

#include "platform/linux/juce/x_desktop.h"

#include <cstdint>
#include <cstdlib>
#include <juce_events/juce_events.h>
#include <utility>

namespace platform
{

// The X server sends a grabbed button only to the program that grabbed it first. Only the back button is
// grabbed here, so JUCE still gets the others.
class WindowEvents::Implementation
{
public:
    Implementation (uint32_t window, std::function<void (Event)> onEvent) : report (std::move (onEvent))
    {
        const uint32_t events = XCB_EVENT_MASK_PROPERTY_CHANGE | XCB_EVENT_MASK_EXPOSURE;
        xcb_change_window_attributes (connection, window, XCB_CW_EVENT_MASK, &events);
        constexpr uint8_t backButton = 8;
        xcb_grab_button (connection, 0, window, XCB_EVENT_MASK_BUTTON_PRESS, XCB_GRAB_MODE_ASYNC,
                         XCB_GRAB_MODE_ASYNC, XCB_NONE, XCB_NONE, backButton, XCB_MOD_MASK_ANY);
        xcb_flush (connection);
        if (xcb_connection_has_error (connection) == 0)
        {
            socket = xcb_get_file_descriptor (connection);
            juce::LinuxEventLoop::registerFdCallback (socket,
                                                      [weak = std::weak_ptr (self)] (int)
                                                      {
                                                          if (const auto alive = weak.lock())
                                                              (*alive)->readEvents();
                                                      });
        }
    }

    ~Implementation() { stopReading(); }

    Implementation (const Implementation&) = delete;
    Implementation& operator= (const Implementation&) = delete;

private:
    void stopReading()
    {
        if (const int watched = std::exchange (socket, -1); watched >= 0)
            juce::LinuxEventLoop::unregisterFdCallback (watched);
    }

    void readEvents()
    {
        bool isPressed = false, isShown = false, isChanged = false, isUncovered = false;
        while (auto* event = xcb_poll_for_event (connection))
        {
            const int type = event->response_type & 0x7F;
            isPressed |= type == XCB_BUTTON_PRESS;
            isUncovered |= type == XCB_EXPOSE;
            if (type == XCB_PROPERTY_NOTIFY)
            {
                const auto& change = *reinterpret_cast<xcb_property_notify_event_t*> (event);
                isShown |= change.atom == shownState && desktop.isShown (change.window);
                isChanged |= change.atom == state;
            }
            std::free (event);
        }
        if (xcb_connection_has_error (connection) != 0)
            stopReading();

        // Called last, and on a copy, because the function may delete this object.
        const auto function = report;
        if (isUncovered)
            function (Event::uncovered);
        if (isShown)
            function (Event::shown);
        if (isChanged)
            function (Event::stateChanged);
        if (isPressed)
            function (Event::backButton);
    }

    const std::function<void (Event)> report;
    const Desktop desktop;
    xcb_connection_t* const connection = desktop.get();
    const xcb_atom_t shownState = desktop.atom ("WM_STATE");
    const xcb_atom_t state = desktop.atom ("_NET_WM_STATE");
    int socket = -1; // -1: the message loop watches none

    // The message loop collects all callbacks before it calls them. So it may still call this one after it
    // was unregistered.
    const std::shared_ptr<Implementation*> self = std::make_shared<Implementation*> (this);
};

WindowEvents::WindowEvents (unsigned long window, std::function<void (Event)> onEvent) :
    implementation (std::make_unique<Implementation> (static_cast<uint32_t> (window), std::move (onEvent)))
{
}

WindowEvents::~WindowEvents() = default;

} // namespace platform
