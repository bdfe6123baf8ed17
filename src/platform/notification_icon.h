#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

// The part of the desktop where programs show how they are: small icons on the taskbar, and notices.
namespace platform
{

// An icon in the notification area, if the desktop has one. It comes by itself when the area does. Notices
// appear with or without it, and go with this object. One thread calls it; nothing waits for the desktop but
// the constructor, and the end for a moment.
//
// Some desktops tell of presses, others also show the menu themselves and ask for its items.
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
        menuWanted,  // setMenu() answers, also when nothing has changed.
        areaChanged, // It has come or gone.
        noticePress
    };

    struct MenuItem
    {
        std::string text; // "-" without items inside is a line.
        int id = 0;
        bool isEnabled = true, isTicked = false;
        std::vector<MenuItem> items;

        bool operator== (const MenuItem&) const = default;
    };

    // Calls the functions on a thread of its own. The second gets the id of an item that was chosen in a menu
    // of the desktop.
    NotificationIcon (std::function<void (Event)> onEvent, std::function<void (int id)> onChoice);
    ~NotificationIcon();

    NotificationIcon (const NotificationIcon&) = delete;
    NotificationIcon& operator= (const NotificationIcon&) = delete;

    // Null hides it. True when there is an area to show it in.
    bool show (std::shared_ptr<const Picture> picture);

    void setTooltip (const std::string& text);
    void setMenu (std::vector<MenuItem> items);

    // Shown for some seconds, as the desktop does it. Both are plain text, whatever is in it. One with the
    // same text gives way to the new one. The subject isn't shown: it is what withdrawNotices() goes by.
    void showNotice (const std::string& title, const std::string& text, const std::string& subject);
    void withdrawNotices (const std::string& subject);

private:
    class Implementation;
    const std::unique_ptr<Implementation> implementation;
};

} // namespace platform
