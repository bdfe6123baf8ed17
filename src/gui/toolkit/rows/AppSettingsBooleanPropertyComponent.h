#pragma once

#include "gui/toolkit/rows/SettingsWatcher.h"
#include "gui/toolkit/rows/TarvBooleanPropertyComponent.h"

// An on/off row that shows and changes a setting. It follows the setting if that changes elsewhere.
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
