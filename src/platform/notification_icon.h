#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

// Small icons in the desktop's notification area, and notices.
namespace platform
{

// An icon in the notification area. If the desktop has no such area, the icon appears as soon as there is
// one. Notices appear with or without the icon, and are withdrawn when this object is destroyed. Use it on
// one thread only. Only the constructor and the destructor wait for the desktop, for a moment.
//
// Some desktops only report presses. Others also show the menu themselves, and ask for its items.
class NotificationIcon
{
public:
    struct Picture
    {
        int width = 0, height = 0;
        // From the top left, as 0xAARRGGBB; the colours are multiplied with alpha.
        std::vector<uint32_t> pixels;
    };

    enum class Event
    {
        leftPress,
        rightPress,
        leftDoublePress, // follows the leftPress that began it
        rightDoublePress,
        menuWanted,  // call setMenu() then, even if nothing has changed
        areaChanged, // the area has come or gone
        noticePress
    };

    struct MenuItem
    {
        std::string text; // "-" without inner items: a separator
        int id = 0;
        bool isEnabled = true, isTicked = false;
        std::vector<MenuItem> items;

        bool operator== (const MenuItem&) const = default;
    };

    // The functions are called on a thread of this object. `onChoice` gets the id of an item that was chosen
    // in a menu that the desktop shows.
    NotificationIcon (std::function<void (Event)> onEvent, std::function<void (int id)> onChoice);
    ~NotificationIcon();

    NotificationIcon (const NotificationIcon&) = delete;
    NotificationIcon& operator= (const NotificationIcon&) = delete;

    // Null hides the icon. Returns true if there is an area that shows it.
    bool show (std::shared_ptr<const Picture> picture);

    void setTooltip (const std::string& text);
    void setMenu (std::vector<MenuItem> items);

    // Shows a notice, for as long as the desktop decides. `title` and `text` are plain text. A notice with
    // the same text is replaced by the new one. `subject` isn't shown; withdrawNotices() finds the notices by
    // it.
    void showNotice (const std::string& title, const std::string& text, const std::string& subject);
    void withdrawNotices (const std::string& subject);

private:
    class Implementation;
    const std::unique_ptr<Implementation> implementation;
};

} // namespace platform
