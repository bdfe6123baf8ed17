#include "gui/toolkit/rows/SettingsWatcher.h"

using Tarv::ApplicationSettings;

SettingsWatcher::SettingsWatcher (std::function<void()> callback) : changed (std::move (callback))
{
    ApplicationSettings::getInstance()->addListener (this);
}

SettingsWatcher::~SettingsWatcher()
{
    if (auto* settings = ApplicationSettings::getExisting())
        settings->removeListener (this);
    cancelPendingUpdate();
}

void SettingsWatcher::settingsChanged()
{
    triggerAsyncUpdate();
}

void SettingsWatcher::handleAsyncUpdate()
{
    changed();
}
