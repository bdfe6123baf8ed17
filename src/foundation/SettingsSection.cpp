#include "foundation/ApplicationSettings.h"
#include "foundation/BStringList.h"
#include "foundation/ErrorMessageCallback.h"
#include "foundation/Json.h"

namespace Tarv
{

using Value = ApplicationSettings::Value;
using Section = ApplicationSettings::Section;

bool Value::toBool (bool& result)
{
    if (type == raw)
    {
        bool flag = false;
        if (! BIniSection::readBool (text.c_str(), flag))
            return false;
        *this = { boolean, {}, flag };
    }
    result = number != 0;
    return type == boolean;
}

bool Value::toInt (int& result)
{
    if (type == raw)
    {
        int value = 0;
        if (! BIniSection::readInt (text, value))
            return false;
        *this = { integer, {}, value };
    }
    result = number;
    return type == integer;
}

BString Value::toText() const
{
    return type == boolean || type == integer ? BString::fromInt (number) : text;
}

//==============================================================================
Section::Section (ApplicationSettings& store, const BString& sectionId) : owner (store), id (sectionId) {}

void Section::empty()
{
    values.clear();
    exists = false;
}

Value Section::getValue (const BString& key) const
{
    const std::lock_guard hold (owner.lock);
    const auto found = values.find (key);
    return found != values.end() ? found->second : Value();
}

std::vector<std::pair<BString, Value>> Section::getValues() const
{
    const std::lock_guard hold (owner.lock);
    std::vector<std::pair<BString, Value>> result;
    for (const auto& [key, value] : values)
        if (value.type != Value::none)
            result.emplace_back (key, value);
    return result;
}

bool Section::isEmpty() const
{
    return getValues().empty();
}

BString Section::getString (const BString& key, const BString& defaultValue) const
{
    const auto value = getValue (key);
    return value.type == Value::none ? defaultValue : value.text;
}

int Section::getInt (const BString& key, int defaultValue)
{
    const std::lock_guard hold (owner.lock);
    const auto found = values.find (key);
    int number = 0;
    return found != values.end() && found->second.toInt (number) ? number : defaultValue;
}

bool Section::getBool (const BString& key, bool defaultValue) const
{
    bool flag = false;
    return getValue (key).toBool (flag) ? flag : defaultValue;
}

//==============================================================================
// Compares in the type of the new value: a raw text changes when it reads as another value, or can't be
// read so.
static bool isChange (Value old, const Value& next)
{
    bool flag = false;
    int number = 0;
    switch (next.type)
    {
        case Value::boolean:
            return ! old.toBool (flag) || flag != (next.number != 0);
        case Value::integer:
            return ! old.toInt (number) || number != next.number;
        case Value::string:
            return (old.type != Value::string && old.type != Value::raw) || old.text != next.text;
        default:
            return old.type != Value::none;
    }
}

bool Section::set (const BString& key, const Value& value)
{
    {
        const std::lock_guard hold (owner.lock);
        auto& stored = values[key];
        const bool changed = isChange (stored, value);
        stored = value;
        exists = exists || value.type != Value::none;
        if (! changed)
            return false;
        if (! owner.noteChange())
            return true;
    }
    owner.notifyTimer.start();
    return true;
}

void Section::setString (const BString& key, const BString& text)
{
    set (key, { Value::string, text });
}

void Section::setInt (const BString& key, int value)
{
    set (key, { Value::integer, {}, value });
}

void Section::setBool (const BString& key, bool value)
{
    set (key, { Value::boolean, {}, value });
}

bool Section::remove (const BString& key)
{
    // The key stays, without a value, so that saving removes it from the file.
    return set (key, {});
}

//==============================================================================
void Section::logBadValue (const BString& key, const BString& error) const
{
    logError ("Settings error [sectionId '%s', value '%s']: %s", id.c_str(), key.c_str(), error.c_str());
}

void Section::setStringList (const BString& key, const BStringList& list)
{
    auto array = BVar::makeArray();
    for (const auto& text : list.list)
        array.asArray().add (text);

    if (array.getCount() == 0)
        remove (key);
    else
        setString (key, array.toJSON (7));
}

bool Section::getStringList (const BString& key, BStringList& list) const
{
    list.list.clear();
    const auto text = getString (key);
    if (text.isEmpty())
        return false;

    BVar value;
    auto error = parseJSON (text, &value);
    if (error.code == 0 && ! value.isArray())
        error = { 1, "not an array" };
    if (error.code != 0)
    {
        logBadValue (key, error.message);
        return false;
    }
    for (const auto& element : value.getElements())
        list.list.add (element.toString());
    return true;
}

BVar Section::getJSON (const BString& key) const
{
    const auto text = getString (key);
    if (text.isEmpty())
        return BVar::null();

    BVar value;
    const auto error = parseJSON (text, &value);
    if (error.code != 0)
        logBadValue (key, error.message);
    return value;
}

} // namespace Tarv
