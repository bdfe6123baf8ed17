#pragma once

#include "platform/linux/bus/bus.h"

#include <cstdint>
#include <functional>
#include <string>
#include <utility>
#include <vector>

namespace platform
{

// Writes the arguments of a message, one after the other. Signatures are those of D-Bus.
class BusWriter
{
public:
    explicit BusWriter (DBusMessage& message) { dbus_message_iter_init_append (&message, &place); }

    // A text that isn't UTF-8 is made printable first, because D-Bus' library ends a program that passes such
    // a text.
    void add (const char* text);

    void add (const std::string& text) { add (text.c_str()); }

    void add (int32_t number) { addBasic (DBUS_TYPE_INT32, number); }

    void add (uint32_t number) { addBasic (DBUS_TYPE_UINT32, number); }

    void add (bool isOn) { addBasic (DBUS_TYPE_BOOLEAN, dbus_bool_t (isOn)); }

    void addPath (const char* path) { addBasic (DBUS_TYPE_OBJECT_PATH, path); }

    void addBytes (const std::vector<uint8_t>& bytes);

    // `write` writes the content. `signature` is the type of the variant's value, or of one element of the
    // array.
    using Write = std::function<void (BusWriter&)>;

    void addVariant (const char* signature, const Write& write)
    {
        addOuter (DBUS_TYPE_VARIANT, signature, write);
    }

    void addArray (const char* signature, const Write& write)
    {
        addOuter (DBUS_TYPE_ARRAY, signature, write);
    }

    void addStruct (const Write& write) { addOuter (DBUS_TYPE_STRUCT, nullptr, write); }

    void addEntry (const Write& write) { addOuter (DBUS_TYPE_DICT_ENTRY, nullptr, write); }

private:
    BusWriter() = default;

    template <typename Value>
    void addBasic (int type, const Value& value)
    {
        dbus_message_iter_append_basic (&place, type, &value);
    }

    void addOuter (int type, const char* signature, const Write& write);

    DBusMessageIter place{};
};

// A property of an object on the bus.
struct BusProperty
{
    BusProperty (const char* itsName, const char* itsSignature, BusWriter::Write writeValue) :
        name (itsName),
        signature (itsSignature),
        write (std::move (writeValue))
    {
    }

    template <typename Value>
    BusProperty (const char* itsName, const Value& value) :
        BusProperty (itsName, signatureOf (value), [=] (BusWriter& writer) { writer.add (value); })
    {
    }

    const char* name;
    const char* signature;
    BusWriter::Write write;

private:
    static const char* signatureOf (const std::string&) { return "s"; }

    static const char* signatureOf (const char*) { return "s"; }

    static const char* signatureOf (int32_t) { return "i"; }

    static const char* signatureOf (uint32_t) { return "u"; }

    static const char* signatureOf (bool) { return "b"; }
};

using BusProperties = std::vector<BusProperty>;

void writeProperties (BusWriter& writer, const BusProperties& properties);

// Returns the reply to a call that asks for one property or for all. Any other call is refused.
BusMessage answerProperties (DBusMessage& call, const BusProperties& properties);

// Returns an error reply for a call of an unknown method, property or object.
BusMessage refuse (DBusMessage& call);

} // namespace platform
