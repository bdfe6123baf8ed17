#pragma once

#include "gui/toolkit/rows/SettingsWatcher.h"
#include "gui/toolkit/rows/TarvBooleanPropertyComponent.h"

// An on/off row that shows a setting, follows it and changes it.
class AppSettingsBooleanPropertyComponent : public TarvBooleanPropertyComponent
{
public:
    AppSettingsBooleanPropertyComponent (const juce::String& name, const Tarv::BString& section,
                                         const Tarv::BString& key, bool defaultState);

    void refreshFromSettings();

    void refresh() override { refreshFromSettings(); }

protected:
    void stateChanged() override;

private:
    const Tarv::BString settingsSection, settingsKey;
    const bool defaultValue;
    const SettingsWatcher watcher{ [this] { refreshFromSettings(); } };
};
