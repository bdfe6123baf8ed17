// How aliases and configurations of devices stand in the settings and in projects.

#include "foundation/BIniFile.h"
#include "foundation/BXmlElement.h"
#include "foundation/BXmlParser.h"
#include "midi/devices/DeviceManager.h"

#include <set>

namespace Tr
{

using Tarv::BIniFile;
using Tarv::BString;

static BString numbered (const char* key, int number)
{
    return BString::format ("%s%d", key, number);
}

void DeviceManager::loadAliases (const BIniFile& file)
{
    const Update update (*this);
    const auto section = typeName + " Aliases";

    // Whoever uses an alias that stays keeps it.
    std::set<Device*> loaded;
    for (int i = 0; file.hasKey (section, numbered ("Name", i)); ++i)
        if (auto* alias = findOrCreateDevice (file.getString (section, numbered ("Name", i)), true))
        {
            loaded.insert (alias);
            alias->assignAlias (file.getString (section, numbered ("Device", i)));
        }
    for (auto* device : getDevices())
        if (device->isAlias() && ! loaded.contains (device))
            device->destroy();
}

void DeviceManager::saveAliases (BIniFile& file)
{
    const auto section = typeName + " Aliases";
    int number = 0;
    for (auto* alias : getDevices())
        if (const auto* device = alias->isAlias() ? alias->resolve() : nullptr)
        {
            file.setString (section, numbered ("Name", number), alias->getName());
            file.setString (section, numbered ("Device", number), device->getName());
            ++number;
        }
    for (; file.hasKey (section, numbered ("Name", number)); ++number)
    {
        file.removeKey (section, numbered ("Name", number));
        file.removeKey (section, numbered ("Device", number));
    }
}

void DeviceManager::loadAliasConfig (const BIniFile& file)
{
    const Update update (*this);
    for (auto* device : getDevices())
        device->ownConfig = false;

    const auto section = typeName + " Config";
    for (int i = 0; file.hasKey (section, numbered ("", i)); ++i)
    {
        Tarv::BXmlParser parser;
        parser.text = file.getString (section, numbered ("", i));
        const auto element = parser.text.isEmpty() ? nullptr : parser.parse();
        if (element == nullptr || ! element->name.equals ("Config", true))
            continue;

        const auto name = element->getAttribute ("Device").trim();
        const bool isAlias = name.isEmpty();
        if (auto* device = findOrCreateDevice (isAlias ? element->getAttribute ("Alias") : name, isAlias))
            device->loadConfig (*element);
    }
}

void DeviceManager::saveAliasConfig (BIniFile& file)
{
    const auto section = typeName + " Config";
    int number = 0;
    for (const auto* device : getDevices())
    {
        if (device->isDestroyed() || device->hasFlag (Device::hidden)
            || ! device->hasFlag (Device::configIsSaved))
            continue;
        Tarv::BXmlElement element ("Config");
        element.setAttribute (device->isAlias() ? "Alias" : "Device", device->getName());
        if (device->saveConfig (element))
            file.setString (section, numbered ("", number++), element.toText());
    }
    for (; file.hasKey (section, numbered ("", number)); ++number)
        file.removeKey (section, numbered ("", number));
}

} // namespace Tr
