#include "platform/linux/bus/bus_writer.h"

#include "platform/linux/system/printable_text.h"

#include <cstring>

namespace platform
{

void BusWriter::add (const char* text)
{
    if (dbus_validate_utf8 (text, nullptr))
        addBasic (DBUS_TYPE_STRING, text);
    else
        addBasic (DBUS_TYPE_STRING, toPrintable (text).c_str());
}

void BusWriter::addBytes (const std::vector<uint8_t>& bytes)
{
    addArray ("y",
              [&] (BusWriter& inside)
              {
                  const auto* first = bytes.data();
                  dbus_message_iter_append_fixed_array (&inside.place, DBUS_TYPE_BYTE, &first,
                                                        static_cast<int> (bytes.size()));
              });
}

void BusWriter::addOuter (int type, const char* signature, const Write& write)
{
    BusWriter inside;
    dbus_message_iter_open_container (&place, type, signature, &inside.place);
    write (inside);
    dbus_message_iter_close_container (&place, &inside.place);
}

void writeProperties (BusWriter& writer, const BusProperties& properties)
{
    writer.addArray ("{sv}",
                     [&] (BusWriter& list)
                     {
                         for (const auto& property : properties)
                             list.addEntry (
                                 [&] (BusWriter& entry)
                                 {
                                     entry.add (property.name);
                                     entry.addVariant (property.signature, property.write);
                                 });
                     });
}

BusMessage answerProperties (DBusMessage& call, const BusProperties& properties)
{
    BusMessage reply (dbus_message_new_method_return (&call));
    BusWriter writer (*reply);
    if (dbus_message_is_method_call (&call, DBUS_INTERFACE_PROPERTIES, "GetAll"))
    {
        writeProperties (writer, properties);
        return reply;
    }

    const char *interface = nullptr, *name = nullptr;
    if (dbus_message_is_method_call (&call, DBUS_INTERFACE_PROPERTIES, "Get")
        && dbus_message_get_args (&call, nullptr, DBUS_TYPE_STRING, &interface, DBUS_TYPE_STRING, &name,
                                  DBUS_TYPE_INVALID))
        for (const auto& property : properties)
            if (std::strcmp (property.name, name) == 0)
            {
                writer.addVariant (property.signature, property.write);
                return reply;
            }
    return refuse (call);
}

BusMessage refuse (DBusMessage& call)
{
    return BusMessage (dbus_message_new_error (&call, DBUS_ERROR_UNKNOWN_METHOD, "There is no such thing."));
}

} // namespace platform
