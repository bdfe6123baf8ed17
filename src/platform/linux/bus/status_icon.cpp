#include "platform/linux/bus/status_icon.h"

#include <cstdint>
#include <utility>

namespace platform
{

static constexpr auto watcher = "org.kde.StatusNotifierWatcher";
static constexpr auto watcherPath = "/StatusNotifierWatcher";
static constexpr auto item = "org.kde.StatusNotifierItem";
static constexpr auto itemPath = "/StatusNotifierItem";

StatusIcon::StatusIcon (std::function<void (Event)> onEvent, std::function<void (int)> onChoice) :
    report (std::move (onEvent)),
    choose (std::move (onChoice))
{
    news.hear ("type='signal',sender='org.freedesktop.DBus',member='NameOwnerChanged',"
               "arg0='org.kde.StatusNotifierWatcher'");
    news.hear ("type='signal',interface='org.kde.StatusNotifierWatcher'");
    askForPanel();
    news.workUntil ([this] { return question == 0; }, std::chrono::milliseconds (300),
                    [this] (DBusMessage& message) { handleNews (message); });
    hasChanged = false;
}

// Asks the watcher, which keeps the list of icons, whether there is a panel. A watcher may run without a
// panel that shows the icons.
void StatusIcon::askForPanel()
{
    const auto call = makeBusCall (watcher, watcherPath, DBUS_INTERFACE_PROPERTIES, "Get",
                                   { watcher, "IsStatusNotifierHostRegistered" });
    dbus_message_set_auto_start (call.get(), false);
    question = news.send (call);
}

void StatusIcon::handleNews (DBusMessage& message)
{
    if (dbus_message_is_signal (&message, DBUS_INTERFACE_DBUS, "NameOwnerChanged"))
    {
        setPanel (false);
        askForPanel();
    }
    else if (dbus_message_is_signal (&message, watcher, "StatusNotifierHostRegistered")
             || dbus_message_is_signal (&message, watcher, "StatusNotifierHostUnregistered"))
        askForPanel();
    else if (question != 0 && dbus_message_get_reply_serial (&message) == question)
    {
        question = 0;
        // Some watchers don't know this property. Then there is a panel if there is a watcher.
        dbus_bool_t isThere = ! dbus_message_is_error (&message, DBUS_ERROR_NAME_HAS_NO_OWNER)
                              && ! dbus_message_is_error (&message, DBUS_ERROR_SERVICE_UNKNOWN);
        DBusMessageIter answer, value;
        if (dbus_message_iter_init (&message, &answer)
            && dbus_message_iter_get_arg_type (&answer) == DBUS_TYPE_VARIANT)
        {
            dbus_message_iter_recurse (&answer, &value);
            if (dbus_message_iter_get_arg_type (&value) == DBUS_TYPE_BOOLEAN)
                dbus_message_iter_get_basic (&value, &isThere);
        }
        setPanel (isThere);
    }
}

void StatusIcon::setPanel (bool isThere)
{
    if (! isThere)
        shown = nullptr;
    if (std::exchange (hasPanel, isThere) != isThere)
        hasChanged = true;
}

StatusIcon::Shown::Shown (const StatusIcon& icon) :
    menu ([this] (const BusMessage& message) { bus.send (message); },
          [&icon] { icon.report (Event::menuWanted); }, icon.choose)
{
}

void StatusIcon::show (const std::shared_ptr<const Picture>& picture, const std::string& tooltip)
{
    if (! hasPanel || picture == nullptr)
    {
        shown = nullptr;
        return;
    }
    if (shown == nullptr)
    {
        shown = std::make_unique<Shown> (*this);
        shown->picture = picture;
        shown->tooltip = tooltip;
        shown->bus.send (
            makeBusCall (watcher, watcherPath, watcher, "RegisterStatusNotifierItem", { itemPath }));
        return;
    }

    const auto tell = [this] (const char* change)
    { shown->bus.send (BusMessage (dbus_message_new_signal (itemPath, item, change))); };
    if (std::exchange (shown->picture, picture) != picture)
        tell ("NewIcon");
    if (std::exchange (shown->tooltip, tooltip) != tooltip)
    {
        tell ("NewTitle");
        tell ("NewToolTip");
    }
}

void StatusIcon::setMenu (const StatusMenu::Items& items)
{
    if (shown != nullptr)
        shown->menu.setItems (items);
}

bool StatusIcon::handleEvents()
{
    news.work ([this] (DBusMessage& message) { handleNews (message); });
    if (news.getSocket() < 0)
        setPanel (false);
    if (shown != nullptr)
        shown->bus.work ([this] (DBusMessage& message) { handleCall (message); });
    return std::exchange (hasChanged, false);
}

void StatusIcon::handleCall (DBusMessage& call) const
{
    if (dbus_message_get_type (&call) != DBUS_MESSAGE_TYPE_METHOD_CALL)
        return;
    if (dbus_message_has_path (&call, StatusMenu::path))
        return shown->menu.handle (call);

    for (const auto& [name, event] :
         { std::pair ("Activate", Event::leftPress), { "ContextMenu", Event::rightPress } })
        if (dbus_message_is_method_call (&call, item, name))
        {
            report (event);
            shown->bus.send (BusMessage (dbus_message_new_method_return (&call)));
            return;
        }
    shown->bus.send (answerProperties (call, describe()));
}

// Returns each pixel as alpha, red, green and blue. Unlike in the picture, the colours aren't multiplied with
// alpha.
static std::vector<uint8_t> toBytes (const NotificationIcon::Picture& picture)
{
    std::vector<uint8_t> bytes;
    for (const auto pixel : picture.pixels)
    {
        const auto alpha = pixel >> 24;
        bytes.push_back (static_cast<uint8_t> (alpha));
        for (const int shift : { 16, 8, 0 })
            bytes.push_back (static_cast<uint8_t> (
                alpha == 0 ? 0 : std::min (255u, (pixel >> shift & 0xFF) * 255 / alpha)));
    }
    return bytes;
}

BusProperties StatusIcon::describe() const
{
    const auto writePicture = [picture = shown->picture] (BusWriter& list)
    {
        list.addStruct (
            [&] (BusWriter& fields)
            {
                fields.add (int32_t (picture->width));
                fields.add (int32_t (picture->height));
                fields.addBytes (toBytes (*picture));
            });
    };
    const auto writeTooltip = [text = shown->tooltip] (BusWriter& fields)
    {
        fields.add ("");
        fields.addArray ("(iiay)", [] (BusWriter&) {});
        fields.add (text);
        fields.add ("");
    };
    return {
        { "Category", "Hardware" },
        { "Id", "tarvnetwork" },
        { "Title", shown->tooltip },
        { "Status", "Active" },
        { "WindowId", int32_t (0) },
        { "IconName", "" },
        { "IconPixmap", "a(iiay)", [=] (BusWriter& writer) { writer.addArray ("(iiay)", writePicture); } },
        { "ToolTip", "(sa(iiay)ss)", [=] (BusWriter& writer) { writer.addStruct (writeTooltip); } },
        { "ItemIsMenu", false },
        { "Menu", "o", [] (BusWriter& writer) { writer.addPath (StatusMenu::path); } },
    };
}

} // namespace platform
