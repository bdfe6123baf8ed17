#pragma once

#include "platform/linux/bus/bus_writer.h"
#include "platform/notification_icon.h"

#include <cstdint>
#include <functional>
#include <map>
#include <vector>

namespace platform
{

// The menu of an icon on desktops that show it themselves: they ask for its items over D-Bus, and say which
// one was chosen. For one thread.
class StatusMenu
{
public:
    static constexpr auto path = "/Menu";

    using Items = std::vector<NotificationIcon::MenuItem>;
    using Send = std::function<void (BusMessage)>;

    // `wanted` is called each time that the menu opens; setItems answers, at once or later. `chosen` gets the
    // id of an item.
    StatusMenu (Send toDesktop, std::function<void()> wanted, std::function<void (int id)> chosen);

    // A call to the path.
    void handle (DBusMessage& call);

    void setItems (const Items& newItems);

private:
    // The desktop knows each by a number.
    struct Entry
    {
        BusProperties properties;
        std::vector<int32_t> inside;
    };

    int32_t addEntry (const NotificationIcon::MenuItem& item);
    void write (BusWriter& writer, int32_t number, int32_t depth) const;
    void answerLayout (DBusMessage& call) const;
    void answerGroup (DBusMessage& call) const;
    void answer (DBusMessage& call, const BusWriter::Write& write) const;
    void handleEvent (DBusMessageIter event) const;

    const Send send;
    const std::function<void()> askForItems;
    const std::function<void (int)> choose;

    Items items;
    std::map<int32_t, Entry> entries; // Empty until somebody has asked.
    uint32_t revision = 0;

    // No number stands for two items: a click may be on its way while the menu changes.
    int32_t lastNumber = 0, firstOfLast = 0;
    std::map<int32_t, int> ids; // by the numbers of the last two menus

    std::vector<BusMessage> waiting; // for the items
};

} // namespace platform
