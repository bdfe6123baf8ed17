#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

// The part of the desktop where programs show how they are: small icons on the taskbar, and notices.
namespace platform
{

// An icon in the notification area, if the desktop has one. It comes by itself when the area does. One thread
// calls it; nothing waits for the desktop but the constructor.
class NotificationIcon
{
public:
    struct Picture
    {
        int width = 0, height = 0;
        std::vector<uint32_t> pixels; // From the top left: alpha, red, green, blue; colours times alpha.
    };

    enum class Event
    {
        leftPress,
        rightPress,
        leftDoublePress, // after the press that began it
        rightDoublePress,
        areaChanged // It has come or gone.
    };

    // Calls the function on a thread of its own.
    explicit NotificationIcon (std::function<void (Event)> onEvent);
    ~NotificationIcon();

    NotificationIcon (const NotificationIcon&) = delete;
    NotificationIcon& operator= (const NotificationIcon&) = delete;

    // Null hides it. True when there is an area to show it in.
    bool show (std::shared_ptr<const Picture> picture);

    void setTooltip (const std::string& text);

private:
    class Implementation;
    const std::unique_ptr<Implementation> implementation;
};

// Shows a notice for some seconds, as the desktop does it. Both are plain text, whatever is in it. When the
// user clicks on it the function is called, on another thread. False when the desktop has no way to show it.
bool showNotice (const std::string& title, const std::string& text, std::function<void()> clicked);

} // namespace platform
