#include "app/panel/NotificationSettings.h"

#include "foundation/ApplicationSettings.h"

static Tarv::ApplicationSettings::Section* findSettings()
{
    auto* settings = Tarv::ApplicationSettings::getExisting();
    return settings != nullptr ? settings->getSection ("Current") : nullptr;
}

bool NotificationSwitch::isOn() const
{
    const auto* settings = findSettings();
    return settings != nullptr ? settings->getBool (key, isOnByDefault) : isOnByDefault;
}

void NotificationSwitch::toggle() const
{
    auto* settings = findSettings();
    if (settings == nullptr)
        return;
    if (isOn() == isOnByDefault)
        settings->setBool (key, ! isOnByDefault);
    else
        settings->remove (key);
}

bool takeMinimisingNotice()
{
    static constexpr const char* counterKey = "NotifyMinimizedToTrayCounter";
    constexpr int maxNotices = 3;
    auto* settings = findSettings();
    if (settings == nullptr)
        return false;

    const bool isWanted = Notify::minimizedToTray.isOn();
    int count = isWanted ? settings->getInt (counterKey, 0) + 1 : 0;
    if (count > maxNotices)
    {
        count = 0;
        settings->setBool (Notify::minimizedToTray.key, false);
    }
    settings->setInt (counterKey, count);
    return isWanted;
}
