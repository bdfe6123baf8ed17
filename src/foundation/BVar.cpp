#include "foundation/BVar.h"

#include <algorithm>
#include <utility>

namespace Tarv
{

BVar::BVar (int number) noexcept : type (Int), integer (number) {}

BVar::BVar (int64_t number) noexcept : type (Int64), integer (number) {}

BVar::BVar (double number) noexcept : type (Double), real (number) {}

BVar::BVar (bool flag) noexcept : type (Bool), integer (flag) {}

BVar::BVar (const BString& text) : type (String), str (text) {}

BVar::BVar (const char* text) : BVar (BString (text)) {}

BVar::BVar (const BVar& other) :
    type (other.type),
    integer (other.integer),
    str (other.str),
    compound (other.compound ? std::make_unique<Compound> (*other.compound) : nullptr)
{
}

BVar::BVar (BVar&& other) noexcept :
    type (std::exchange (other.type, Unset)),
    integer (other.integer),
    str (std::move (other.str)),
    compound (std::move (other.compound))
{
}

BVar::~BVar() = default;

BVar& BVar::operator= (const BVar& other)
{
    return *this = BVar (other); // copied first, because `other` may be a part of this value
}

BVar& BVar::operator= (BVar&& other) noexcept
{
    if (this != &other)
    {
        const auto old = std::move (compound); // destroyed last, because `other` may be a part of it
        type = std::exchange (other.type, Unset);
        integer = other.integer;
        str = std::move (other.str);
        compound = std::move (other.compound);
    }
    return *this;
}

BVar BVar::ofType (Type type)
{
    BVar made;
    made.type = type;
    if (type == Array || type == Object)
        made.compound = std::make_unique<Compound>();
    return made;
}

BVar BVar::makeArray()
{
    return ofType (Array);
}

BVar BVar::makeObject()
{
    return ofType (Object);
}

const BVar& BVar::null()
{
    static const BVar value = ofType (Null);
    return value;
}

const BVar& BVar::unset()
{
    static const BVar value{};
    return value;
}

const BVar& BVar::undefined()
{
    static const BVar value = ofType (Undefined);
    return value;
}

int BVar::getInt() const noexcept
{
    return type == Int ? static_cast<int> (integer) : 0;
}

int64_t BVar::getInt64() const noexcept
{
    return type == Int || type == Int64 ? integer : 0;
}

double BVar::getDouble() const noexcept
{
    return type == Double ? real : static_cast<double> (getInt64());
}

const BString& BVar::getText() const noexcept
{
    static constinit const BString empty;
    return type == String ? str : empty;
}

BString BVar::toString() const
{
    switch (type)
    {
        case Null:
            return "null";
        case Unset:
            return {};
        case Undefined:
            return "undefined";
        case Int:
        case Bool:
        case Int64:
            return BString::fromInt64 (integer);
        case Double:
            return BString::fromDouble (real, 1, 20);
        case String:
            return str;
        case Array:
            return "[Array]";
        case Object:
            return "{Object}";
    }
    return {};
}

bool BVar::toBool() const
{
    switch (type)
    {
        case Int:
        case Bool:
        case Int64:
            return integer != 0;
        case Double:
            return real != 0.0;
        case String:
        {
            const BString text = str.trim();
            int64_t number = 0;
            return parseIntChars (text.c_str(), &number)
                       ? number != 0
                       : text.equals ("true", true) || text.equals ("yes", true);
        }
        default:
            return false;
    }
}

bool BVar::operator== (const BVar& other) const
{
    if (type != other.type)
        return toString() == other.toString();
    switch (type)
    {
        case Int:
        case Bool:
        case Int64:
            return integer == other.integer;
        case Double:
            return real == other.real;
        case String:
            return str == other.str;
        case Array:
        case Object:
        {
            const auto same = [] (const auto& a, const auto& b)
            { return std::equal (a.begin(), a.end(), b.begin(), b.end()); };
            return same (getNames(), other.getNames()) && same (getElements(), other.getElements());
        }
        default:
            return true;
    }
}

const BList<BVar>& BVar::getElements() const
{
    static const BList<BVar> none;
    return compound ? compound->elements : none;
}

const BList<BString>& BVar::getNames() const
{
    static const BList<BString> none;
    return compound ? compound->names : none;
}

int BVar::getCount() const
{
    return getElements().size();
}

bool BVar::removeAt (int index)
{
    if (! compound || ! compound->elements.removeAt (index))
        return false;
    if (type == Object)
        compound->names.removeAt (index);
    return true;
}

const BVar& BVar::getMember (const BString& name) const
{
    const int index = getNames().indexOf (name);
    return index < 0 ? unset() : getElements()[index];
}

bool BVar::getMemberBool (const BString& name, bool dflt) const
{
    const BVar& member = getMember (name);
    switch (member.type)
    {
        case Int:
        case Bool:
        case Double:
        case Int64:
            return member.toBool();
        case String:
        {
            const auto isOneOf = [&] (std::initializer_list<const char*> words)
            {
                return std::any_of (words.begin(), words.end(),
                                    [&] (auto* word) { return member.str.equals (word, true); });
            };
            return isOneOf ({ "true", "yes", "1" }) || (dflt && ! isOneOf ({ "false", "no", "0" }));
        }
        default:
            return dflt;
    }
}

int BVar::setMember (const BString& name, const BVar& value)
{
    if (type != Object)
        return -1;
    const int index = compound->names.indexOf (name);
    if (index >= 0)
    {
        compound->elements[index] = value;
        return index;
    }
    compound->elements.add (value);
    compound->names.add (name);
    return getCount() - 1;
}

BList<BVar>& BVar::asArray()
{
    if (type != Array)
    {
        BVar array = makeArray();
        if (type != Unset)
            array.compound->elements.add (std::move (*this));
        *this = std::move (array);
    }
    return compound->elements;
}

} // namespace Tarv
