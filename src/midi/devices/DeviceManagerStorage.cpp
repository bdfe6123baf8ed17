// How aliases and configurations of devices are stored in settings and projects.

#include "foundation/ApplicationSettings.h"
#include "foundation/BXmlElement.h"
#include "foundation/BXmlParser.h"
#include "midi/devices/DeviceManager.h"

#include <set>

namespace Tr
{

using Tarv::BIniSection;
using Tarv::BString;

static BString numbered (const char* key, int number)
{
    return BString::format ("%s%d", key, number);
}

void DeviceManager::loadAliases (Tarv::ApplicationSettings& settings)
{
    const Update update (*this);
    const auto section = settings.getSection (typeName + " Aliases")->getAll();

    // An alias that stays is used again, so that it keeps its requesters.
    std::set<Device*> loaded;
    for (int i = 0; section.hasKey (numbered ("Name", i)); ++i)
        if (auto* alias = findOrCreateDevice (section.getString (numbered ("Name", i)), true))
        {
            loaded.insert (alias);
            alias->assignAlias (section.getString (numbered ("Device", i)));
        }
    for (auto* device : getDevices())
        if (device->isAlias() && ! loaded.contains (device))
            device->destroy();
}

void DeviceManager::saveAliases (Tarv::ApplicationSettings& settings)
{
    BIniSection section;
    int number = 0;
    for (auto* alias : getDevices())
        if (const auto* device = alias->isAlias() ? alias->resolve() : nullptr)
        {
            section.setString (numbered ("Name", number), alias->getName());
            section.setString (numbered ("Device", number), device->getName());
            ++number;
        }
    settings.getSection (typeName + " Aliases")->replaceAll (section);
}

// Calls `function` (Device&, const BXmlElement&) for each configuration in the section.
template <typename Function>
void DeviceManager::forEachConfig (const BIniSection& section, Function&& function)
{
    for (int i = 0; section.hasKey (numbered ("", i)); ++i)
    {
        Tarv::BXmlParser parser;
        parser.text = section.getString (numbered ("", i));
        const auto element = parser.text.isEmpty() ? nullptr : parser.parse();
        if (element == nullptr || ! element->name.equals ("Config", true))
            continue;

        const auto name = element->getAttribute ("Device").trim();
        const bool isAlias = name.isEmpty();
        if (auto* device = findOrCreateDevice (isAlias ? element->getAttribute ("Alias") : name, isAlias))
            function (*device, *element);
    }
}

void DeviceManager::loadAliasConfig (const BIniSection& section)
{
    const Update update (*this);
    std::set<const Device*> named;
    forEachConfig (section,
                   [&] (Device& device, const Tarv::BXmlElement& element)
                   {
                       const auto* holder = device.resolve();
                       named.insert (holder == nullptr ? &device : holder);
                       device.loadConfig (element, false);
                   });
    for (auto* device : getDevices())
        if (const auto* holder = device->resolve();
            (holder == nullptr || holder == device) && ! named.contains (device))
            device->loadConfig (Tarv::BXmlElement ("Config"), false);
}

void DeviceManager::lendAliasConfig (const BIniSection& section)
{
    const Update update (*this);
    forEachConfig (section, [] (Device& device, const Tarv::BXmlElement& element)
                   { device.loadConfig (element, true); });
}

void DeviceManager::endLoans()
{
    const Update update (*this);
    for (auto* device : getDevices())
        device->loadConfig (Tarv::BXmlElement ("Config"), true);
}

BIniSection DeviceManager::saveAliasConfig()
{
    BIniSection section;
    int number = 0;
    for (const auto* device : getDevices())
    {
        if (device->isDestroyed() || device->hasFlag (Device::hidden)
            || ! device->hasFlag (Device::configIsSaved))
            continue;
        Tarv::BXmlElement element ("Config");
        element.setAttribute (device->isAlias() ? "Alias" : "Device", device->getName());
        if (device->saveConfig (element))
            section.setString (numbered ("", number++), element.toText());
    }
    return section;
}

} // namespace Tr
