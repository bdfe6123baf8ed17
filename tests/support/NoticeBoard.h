#pragma once

#include "platform/lock.h"
#include "support/BusService.h"

#include <algorithm>
#include <cstdint>
#include <dbus/dbus.h>
#include <map>
#include <string>

namespace support
{

// Plays the part of a desktop that shows notifications.
class NoticeBoard
{
public:
    struct Notice
    {
        std::string program, icon, title, text;
    };

    std::map<uint32_t, Notice> getShown()
    {
        const Lock hold (lock);
        return shown;
    }

    bool holds (const std::string& part)
    {
        const auto all = getShown();
        return std::any_of (all.begin(), all.end(),
                            [&] (const auto& notice)
                            { return notice.second.text.find (part) != std::string::npos; });
    }

    void press (uint32_t number)
    {
        auto* signal = dbus_message_new_signal ("/org/freedesktop/Notifications", name, "ActionInvoked");
        const char* action = "default";
        dbus_message_append_args (signal, DBUS_TYPE_UINT32, &number, DBUS_TYPE_STRING, &action,
                                  DBUS_TYPE_INVALID);
        service.send (signal);
    }

private:
    DBusMessage* answer (DBusMessage* question)
    {
        const Lock hold (lock);
        auto* reply = dbus_message_new_method_return (question);
        uint32_t number = 0;
        if (dbus_message_has_member (question, "CloseNotification"))
        {
            dbus_message_get_args (question, nullptr, DBUS_TYPE_UINT32, &number, DBUS_TYPE_INVALID);
            shown.erase (number);
            return reply;
        }
        const char *program = "", *icon = "", *title = "", *text = "";
        dbus_message_get_args (question, nullptr, DBUS_TYPE_STRING, &program, DBUS_TYPE_UINT32, &number,
                               DBUS_TYPE_STRING, &icon, DBUS_TYPE_STRING, &title, DBUS_TYPE_STRING, &text,
                               DBUS_TYPE_INVALID);
        if (number == 0)
            number = ++last;
        shown[number] = { program, icon, title, text };
        dbus_message_append_args (reply, DBUS_TYPE_UINT32, &number, DBUS_TYPE_INVALID);
        return reply;
    }

    const char* const name = "org.freedesktop.Notifications";
    Mutex lock;
    std::map<uint32_t, Notice> shown GUARDED_BY (lock);
    uint32_t last GUARDED_BY (lock) = 0;
    BusService service{ "DBUS_SESSION_BUS_ADDRESS", name,
                        [this] (auto* question) { return answer (question); } };
};

} // namespace support
