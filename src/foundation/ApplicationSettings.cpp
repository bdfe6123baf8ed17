#include "foundation/ApplicationSettings.h"

#include "foundation/BStringList.h"
#include "foundation/Singleton.h"

namespace Tarv
{

static constinit Singleton<ApplicationSettings> theSettings{ "ApplicationSettings" };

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

// True when the caller, who holds the lock, is to start the timer after leaving it.
bool ApplicationSettings::noteChange()
{
    notifyPending = batchDepth > 0;
    return ! notifyPending;
}

void ApplicationSettings::beginBatch()
{
    const std::lock_guard hold (lock);
    ++batchDepth;
}

void ApplicationSettings::endBatch()
{
    {
        const std::lock_guard hold (lock);
        if (--batchDepth > 0 || ! notifyPending)
            return;
        notifyPending = false;
    }
    notifyTimer.start();
}

//==============================================================================
ApplicationSettings::Section& ApplicationSettings::makeSection (const BString& id)
{
    auto& section = sections[id];
    if (section == nullptr)
        section.reset (new Section (*this, id));
    section->exists = true;
    return *section;
}

ApplicationSettings::Section* ApplicationSettings::getSection (const BString& id)
{
    const std::lock_guard hold (lock);
    return &makeSection (id);
}

ApplicationSettings::Section* ApplicationSettings::findSection (const BString& id)
{
    const std::lock_guard hold (lock);
    const auto found = sections.find (id);
    return found != sections.end() && found->second->exists ? found->second.get() : nullptr;
}

void ApplicationSettings::removeSection (const BString& id)
{
    {
        const std::lock_guard hold (lock);
        const auto found = sections.find (id);
        if (found == sections.end() || ! found->second->exists)
            return;
        found->second->empty();
        if (! noteChange())
            return;
    }
    notifyTimer.start();
}

BString ApplicationSettings::getString (const BString& id, const BString& key, const BString& defaultValue)
{
    return getSection (id)->getString (key, defaultValue);
}

void ApplicationSettings::setInt (const BString& id, const BString& key, int value)
{
    getSection (id)->setInt (key, value);
}

//==============================================================================
void ApplicationSettings::loadFromIniFile (const BIniFile& file)
{
    BStringList names;
    file.getSectionNames (names);
    {
        const std::lock_guard hold (lock);
        ++loads;
        for (auto& [id, section] : sections)
            section->empty();
        for (const auto& name : names.list)
        {
            auto& section = makeSection (name);
            for (const auto& [key, text] : file.getSection (name))
                section.values[key] = { Value::raw, text };
        }
        if (! noteChange())
            return;
    }
    notifyTimer.start();
}

void ApplicationSettings::saveToIniFile (BIniFile& file)
{
    const std::lock_guard hold (lock);
    for (const auto& [id, section] : sections)
        for (const auto& [key, value] : section->values)
            if (value.type == Value::none)
                file.removeKey (id, key);
            else
                file.setString (id, key, value.toText());
}

} // namespace Tarv
