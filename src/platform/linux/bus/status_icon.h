#pragma once

#include "platform/linux/bus/bus.h"
#include "platform/linux/bus/status_menu.h"
#include "platform/notification_icon.h"

#include <algorithm>
#include <array>
#include <functional>
#include <memory>
#include <string>

namespace platform
{

// The icon on desktops whose panel hears of icons over D-Bus, and shows them and their menus itself. For one
// thread.
class StatusIcon
{
public:
    using Event = NotificationIcon::Event;
    using Picture = NotificationIcon::Picture;

    // Waits up to 300 ms to hear whether there is such a panel; a later answer still counts.
    StatusIcon (std::function<void (Event)> onEvent, std::function<void (int id)> onChoice);

    bool hasPlace() const { return hasPanel; }

    // Null hides it.
    void show (const std::shared_ptr<const Picture>& picture, const std::string& tooltip);

    void setMenu (const StatusMenu::Items& items);

    // To be watched for events; -1 for none. See Bus for the patience.
    std::array<int, 2> getSockets() const
    {
        return { news.getSocket(), shown ? shown->bus.getSocket() : -1 };
    }

    int getPatience() const { return std::max (news.getPatience(), shown ? shown->bus.getPatience() : -1); }

    // True when a panel has come or gone.
    bool handleEvents();

private:
    // The panel shows an icon for as long as its connection stands.
    struct Shown
    {
        explicit Shown (const StatusIcon& icon);

        const Bus bus = Bus::ofSession();
        StatusMenu menu;
        std::shared_ptr<const Picture> picture;
        std::string tooltip;
    };

    void askForPanel();
    void handleNews (DBusMessage& message);
    void setPanel (bool isThere);
    void handleCall (DBusMessage& call) const;
    BusProperties describe() const;

    const std::function<void (Event)> report;
    const std::function<void (int)> choose;

    const Bus news = Bus::ofSession(); // about panels
    unsigned question = 0;             // The number of the last one, while its reply is awaited.
    bool hasPanel = false, hasChanged = false;
    std::unique_ptr<Shown> shown;
};

} // namespace platform
