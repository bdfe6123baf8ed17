#include "platform/back_button.h"

#include <cstdint>
#include <cstdlib>
#include <juce_events/juce_events.h>
#include <utility>
#include <xcb/xcb.h>

namespace platform
{

// The X server gives a grabbed button to whoever asked first: the other buttons still go to JUCE.
class BackButton::Implementation
{
public:
    Implementation (uint32_t window, std::function<void()> onPress) :
        pressed (std::move (onPress)),
        connection (xcb_connect (nullptr, nullptr))
    {
        constexpr uint8_t backButton = 8;
        xcb_grab_button (connection, 0, window, XCB_EVENT_MASK_BUTTON_PRESS, XCB_GRAB_MODE_ASYNC,
                         XCB_GRAB_MODE_ASYNC, XCB_NONE, XCB_NONE, backButton, XCB_MOD_MASK_ANY);
        xcb_flush (connection);
        if (xcb_connection_has_error (connection) == 0)
        {
            socket = xcb_get_file_descriptor (connection);
            juce::LinuxEventLoop::registerFdCallback (socket, [this] (int) { readEvents(); });
        }
    }

    ~Implementation()
    {
        stopReading();
        xcb_disconnect (connection);
    }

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
        int presses = 0;
        while (auto* event = xcb_poll_for_event (connection))
        {
            presses += (event->response_type & 0x7F) == XCB_BUTTON_PRESS;
            std::free (event);
        }
        if (xcb_connection_has_error (connection) != 0)
            stopReading();

        // Last, on a copy: it may delete this object.
        const auto function = pressed;
        if (presses > 0)
            function();
    }

    const std::function<void()> pressed;
    xcb_connection_t* const connection;
    int socket = -1; // While the message loop watches it.
};

BackButton::BackButton (unsigned long window, std::function<void()> pressed) :
    implementation (std::make_unique<Implementation> (static_cast<uint32_t> (window), std::move (pressed)))
{
}

BackButton::~BackButton() = default;

} // namespace platform
