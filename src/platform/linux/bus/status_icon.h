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

// The icon on desktops whose panel gets icons over D-Bus, and shows them and their menus itself. For one
// thread.
class StatusIcon
{
public:
    using Event = NotificationIcon::Event;
    using Picture = NotificationIcon::Picture;

    // Waits up to 300 ms for the answer whether there is such a panel. A later answer still counts.
    StatusIcon (std::function<void (Event)> onEvent, std::function<void (int id)> onChoice);

    bool hasPlace() const { return hasPanel; }

    // A null picture hides the icon.
    void show (const std::shared_ptr<const Picture>& picture, const std::string& tooltip);

    void setMenu (const StatusMenu::Items& items);

    // Watch these sockets for events; -1 means none. For getTimeout, see Bus.
    std::array<int, 2> getSockets() const
    {
        return { news.getSocket(), shown ? shown->bus.getSocket() : -1 };
    }

    int getTimeout() const { return std::max (news.getTimeout(), shown ? shown->bus.getTimeout() : -1); }

    // Returns true if a panel has come or gone.
    bool handleEvents();

private:
    // Exists while the icon is shown. It has a connection of its own, because the panel shows the icon until
    // that connection ends.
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
    unsigned question = 0; // number of the last call that asked for a panel, while its reply is awaited
    bool hasPanel = false, hasChanged = false;
    std::unique_ptr<Shown> shown;
};

} // namespace platform
