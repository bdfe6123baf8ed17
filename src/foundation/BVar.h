#pragma once

#include "foundation/BList.h"
#include "foundation/BString.h"

#include <cstdint>
#include <memory>

namespace Tarv
{

// A value of any JSON type. Copies are deep. An object keeps its members in the order in which they were
// added. Json.h reads values from text.
class BVar
{
public:
    enum Type
    {
        Null,
        Unset, // what a new value is
        Undefined,
        Int,
        Bool,
        Double,
        String,
        Int64,
        Array,
        Object
    };

    BVar() noexcept = default;
    BVar (int number) noexcept;
    BVar (int64_t number) noexcept;
    BVar (double number) noexcept;
    BVar (bool flag) noexcept;
    BVar (const BString& text);
    BVar (const char* text);
    BVar (const void*) = delete; // would count as a bool
    BVar (const BVar& other);
    BVar (BVar&& other) noexcept;
    ~BVar();
    BVar& operator= (const BVar& other); // also from an own member
    BVar& operator= (BVar&& other) noexcept;

    static BVar makeArray();
    static BVar makeObject();

    // Shared constants.
    static const BVar& null();
    static const BVar& unset();
    static const BVar& undefined();

    Type getType() const noexcept { return type; }

    bool isString() const noexcept { return type == String; }

    bool isArray() const noexcept { return type == Array; }

    bool isObject() const noexcept { return type == Object; }

    // The value if it has that type, else 0 or empty. A 64-bit int may be an int, a double any number.
    int getInt() const noexcept;
    int64_t getInt64() const noexcept;
    double getDouble() const noexcept;
    const BString& getText() const noexcept;

    // The value read as another type: "[Array]", "{Object}", "1" for true; true for other numbers than 0
    // and for the texts "true" and "yes".
    BString toString() const;
    bool toBool() const;

    // Values of different types are equal when their text forms are: 1, true and "1".
    bool operator== (const BVar& other) const;

    // Elements of an array, or member values of an object with their names. Empty for all other types.
    const BList<BVar>& getElements() const;
    const BList<BString>& getNames() const;
    int getCount() const;
    bool removeAt (int index);

    // Members by exact name. A missing one reads as unset.
    const BVar& getMember (const BString& name) const;
    bool getMemberBool (const BString& name, bool dflt) const;
    // Replaces or appends. Returns the index, or -1 when this is no object.
    int setMember (const BString& name, const BVar& value);

    int setMemberString (const BString& name, const BString& text) { return setMember (name, text); }

    int setMemberBool (const BString& name, bool flag) { return setMember (name, flag); }

    // Turns the value into an array in place, of itself unless it is an array or unset, and returns the
    // elements for editing.
    BList<BVar>& asArray();

    // The first object or array of a text; unset on any error.
    static BVar fromJSON (const BString& text);

    // Flags 0: several lines, ended by CR LF, and indented. 5 or 7: one line without blanks.
    BString toJSON (int flags = 0) const;

private:
    friend class JsonReader;

    static BVar ofType (Type type);

    struct Compound
    {
        BList<BString> names; // of an object only
        BList<BVar> elements;
    };

    Type type = Unset;

    union
    {
        int64_t integer = 0; // also int and bool
        double real;
    };

    BString str;
    std::unique_ptr<Compound> compound; // of arrays and objects only
};

} // namespace Tarv
