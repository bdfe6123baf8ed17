#pragma once

#include "foundation/ApplicationSettings.h"

#include <functional>
#include <juce_events/juce_events.h>

// Calls back on the message thread after any setting has changed.
class SettingsWatcher final : private Tarv::ApplicationSettings::Listener, private juce::AsyncUpdater
{
public:
    explicit SettingsWatcher (std::function<void()> callback);
    ~SettingsWatcher() override;

private:
    void settingsChanged() override;
    void handleAsyncUpdate() override;

    const std::function<void()> changed;
};
