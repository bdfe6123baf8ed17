#include "gui/network/list/HiddenDevices.h"

#include "foundation/ApplicationSettings.h"

using Tarv::BString;
using Tarv::BStringList;

static constexpr const char* sectionName = "NetMIDI.HostList";
static constexpr const char* listName = "HiddenEntries";

BString HiddenDevices::makeKey (const BString& protocolId, const BString& name)
{
    return protocolId.replaceAll (".", "_") + "." + name.replaceAll (".", "_");
}

BStringList HiddenDevices::getKeys()
{
    BStringList keys;
    if (auto* settings = Tarv::ApplicationSettings::getExisting())
        settings->getSection (sectionName)->getStringList (listName, keys);
    return keys;
}

bool HiddenDevices::contains (const BString& key)
{
    return getKeys().list.contains (key);
}

void HiddenDevices::set (const BString& key, bool isHidden)
{
    auto* settings = Tarv::ApplicationSettings::getExisting();
    if (settings == nullptr)
        return;
    auto keys = getKeys();
    while (keys.list.remove (key))
    {
    }
    if (isHidden)
        keys.list.add (key);
    settings->getSection (sectionName)->setStringList (listName, keys);
}
