#include "gui/toolkit/rows/TarvTextEditorPropertyComponent.h"

#include "foundation/juce/JuceText.h"
#include "gui/toolkit/look/Fonts.h"

using Tarv::ApplicationSettings;

TarvTextEditorPropertyComponent::TarvTextEditorPropertyComponent (const juce::String& text,
                                                                  Listener* rowListener) :
    TarvPropertyComponentBaseFullWidth (28, 0, {}),
    listener (rowListener)
{
    editor.setFont (makeFont (16.0f));
    editor.showText (text);
    addAndMakeVisible (editor);
    editor.addListener (this);
    editor.setOnFinished ([this] { storeToSettings(); });
}

TarvTextEditorPropertyComponent::~TarvTextEditorPropertyComponent()
{
    editor.removeListener (this);
}

void TarvTextEditorPropertyComponent::bindToSettings (const Tarv::BString& section, const Tarv::BString& key,
                                                      const Tarv::BString& defaultText)
{
    settingsSection = section;
    settingsKey = key;
    defaultValue = defaultText;
    watcher = std::make_unique<SettingsWatcher> ([this] { settingsChanged(); });
    loadFromSettings();
}

Tarv::BString TarvTextEditorPropertyComponent::readSetting() const
{
    auto* settings = ApplicationSettings::getExisting();
    return settings == nullptr ? storedText
                               : settings->getString (settingsSection, settingsKey, defaultValue);
}

void TarvTextEditorPropertyComponent::settingsChanged()
{
    if (readSetting() != storedText)
        loadFromSettings();
}

void TarvTextEditorPropertyComponent::loadFromSettings()
{
    if (settingsSection.isEmpty() || ApplicationSettings::getExisting() == nullptr)
        return;
    storedText = readSetting();
    editor.showText (Tarv::toJuce (storedText));
}

void TarvTextEditorPropertyComponent::storeToSettings()
{
    if (auto* settings = ApplicationSettings::getExisting();
        settings != nullptr && ! settingsSection.isEmpty())
    {
        storedText = Tarv::fromJuce (editor.getText());
        settings->getSection (settingsSection)->setString (settingsKey, storedText);
    }
    if (listener != nullptr)
        listener->textPropertyCommitted (this);
}

void TarvTextEditorPropertyComponent::textEditorTextChanged (juce::TextEditor&)
{
    if (listener != nullptr)
        listener->textPropertyChanged (this);
}

void TarvTextEditorPropertyComponent::textEditorEscapeKeyPressed (juce::TextEditor&)
{
    loadFromSettings();
}
