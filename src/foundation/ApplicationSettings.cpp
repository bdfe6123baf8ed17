#include "foundation/ApplicationSettings.h"

#include "foundation/BStringList.h"
#include "foundation/ErrorMessageCallback.h"
#include "foundation/Json.h"
#include "foundation/Singleton.h"
#include "platform/lock.h"

#include <cstring>
#include <string>

namespace Tarv
{

using Section = ApplicationSettings::Section;

static constinit Singleton<ApplicationSettings> theSettings{ "ApplicationSettings" };

// Returns the text in a form that the file can hold as a key or a section name.
static BString toKey (const BString& text)
{
    std::string key (text.trim().view());
    for (auto& c : key)
        if (static_cast<uint8_t> (c) < ' ' || c == 0x7f || std::strchr ("\"=[]", c) != nullptr)
            c = '_';
    if (key.starts_with (';') || key.starts_with ("//"))
        key[0] = '_';
    return key;
}

ApplicationSettings* ApplicationSettings::getInstance()
{
    return theSettings.get();
}

ApplicationSettings* ApplicationSettings::getExisting()
{
    return theSettings.getExisting();
}

ApplicationSettings::ApplicationSettings() : notifyTimer (this, 1000, false, "ApplicationSettings_Notify")
{
    notifyTimer.firstDelay = 50;
}

ApplicationSettings::~ApplicationSettings()
{
    theSettings.deleted (this);
}

//==============================================================================
ApplicationSettings::Listener::~Listener()
{
    if (auto* settings = getExisting())
        settings->removeListener (this);
}

void ApplicationSettings::addListener (Listener* listener)
{
    listeners.add (listener);
}

void ApplicationSettings::removeListener (Listener* listener)
{
    listeners.remove (listener);
}

void ApplicationSettings::onTimer (BTimer*)
{
    listeners.callNewestFirst ([] (Listener& listener) { listener.settingsChanged(); });
}

//==============================================================================
Section* ApplicationSettings::getSection (const BString& name)
{
    const auto key = toKey (name);
    const Lock hold (lock);
    auto& section = sections[key];
    if (section == nullptr)
        section.reset (new Section (*this, key));
    return section.get();
}

Section* ApplicationSettings::findSection (const BString& name)
{
    auto* section = getSection (name);
    return section->getAll().isEmpty() ? nullptr : section;
}

void ApplicationSettings::removeSection (const BString& name)
{
    getSection (name)->replaceAll ({});
}

BString ApplicationSettings::getString (const BString& section, const BString& key,
                                        const BString& defaultValue)
{
    return getSection (section)->getString (key, defaultValue);
}

void ApplicationSettings::setInt (const BString& section, const BString& key, int value)
{
    getSection (section)->setInt (key, value);
}

void ApplicationSettings::loadFromIniFile (const BIniFile& file)
{
    {
        const Lock hold (lock);
        settings = file;
    }
    notice.changed();
}

void ApplicationSettings::saveToIniFile (BIniFile& file)
{
    BStringList names;
    const Lock hold (lock);
    settings.getSectionNames (names);
    for (const auto& name : names.list)
        for (const auto& [key, value] : settings.getSection (name))
            file.setString (name, key, value);
}

//==============================================================================
BIniSection Section::getAll() const
{
    const Lock hold (owner.lock);
    return owner.settings.getSection (name);
}

bool Section::has (const BString& key) const
{
    const Lock hold (owner.lock);
    return owner.settings.hasKey (name, toKey (key));
}

BString Section::getString (const BString& key, const BString& defaultValue) const
{
    const Lock hold (owner.lock);
    return owner.settings.getString (name, toKey (key), defaultValue);
}

int Section::getInt (const BString& key, int defaultValue) const
{
    const Lock hold (owner.lock);
    return owner.settings.getSection (name).getInt (toKey (key), defaultValue);
}

bool Section::getBool (const BString& key, bool defaultValue) const
{
    const Lock hold (owner.lock);
    return owner.settings.getSection (name).getBool (toKey (key), defaultValue);
}

//==============================================================================
void Section::setString (const BString& key, const BString& text)
{
    const auto stored = toKey (key);
    {
        const Lock hold (owner.lock);
        const bool isNew = ! owner.settings.hasKey (name, stored);
        const auto old = owner.settings.getString (name, stored);
        owner.settings.setString (name, stored, text);
        if (! isNew && owner.settings.getString (name, stored) == old)
            return;
    }
    owner.notice.changed();
}

BString Section::setFirst (const BString& key, const BString& text)
{
    const auto stored = toKey (key);
    {
        const Lock hold (owner.lock);
        if (auto first = owner.settings.getString (name, stored); ! first.isEmpty())
            return first;
        owner.settings.setString (name, stored, text);
    }
    owner.notice.changed();
    return text;
}

void Section::setInt (const BString& key, int value)
{
    setString (key, BString::fromInt (value));
}

void Section::setBool (const BString& key, bool value)
{
    setString (key, value ? "1" : "0");
}

bool Section::remove (const BString& key)
{
    {
        const Lock hold (owner.lock);
        if (! owner.settings.removeKey (name, toKey (key)))
            return false;
    }
    owner.notice.changed();
    return true;
}

void Section::replaceAll (const BIniSection& values)
{
    {
        const Lock hold (owner.lock);
        if (owner.settings.getSection (name) == values)
            return;
        if (values.isEmpty())
            owner.settings.removeSection (name);
        else if (auto* section = owner.settings.getOrCreateSection (name))
            *section = values;
    }
    owner.notice.changed();
}

//==============================================================================
void Section::logBadValue (const BString& key, const BString& error) const
{
    logError ("Settings error [sectionId '%s', value '%s']: %s", name.c_str(), key.c_str(), error.c_str());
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
