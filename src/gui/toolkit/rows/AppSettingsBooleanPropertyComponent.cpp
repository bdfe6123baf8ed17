#include "gui/toolkit/rows/AppSettingsBooleanPropertyComponent.h"

using Tarv::ApplicationSettings;

AppSettingsBooleanPropertyComponent::AppSettingsBooleanPropertyComponent (const juce::String& name,
                                                                          const Tarv::BString& section,
                                                                          const Tarv::BString& key,
                                                                          bool defaultState) :
    TarvBooleanPropertyComponent (name, defaultState, nullptr, 0),
    settingsSection (section),
    settingsKey (key),
    defaultValue (defaultState)
{
    refreshFromSettings();
}

void AppSettingsBooleanPropertyComponent::refreshFromSettings()
{
    if (auto* settings = ApplicationSettings::getExisting())
        setState (settings->getSection (settingsSection)->getBool (settingsKey, defaultValue));
}

void AppSettingsBooleanPropertyComponent::stateChanged()
{
    if (auto* settings = ApplicationSettings::getExisting())
        settings->getSection (settingsSection)->setBool (settingsKey, getState());
    TarvBooleanPropertyComponent::stateChanged();
}
