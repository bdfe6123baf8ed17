#pragma once

#include "foundation/BString.h"
#include "gui/toolkit/rows/SettingsWatcher.h"
#include "gui/toolkit/rows/TarvPropertyComponentBaseFullWidth.h"
#include "gui/toolkit/widgets/TarvTextEditor.h"

#include <memory>

// A row that is one line of text to edit. The text is committed when the user has finished it, and Escape
// brings back the stored one.
class TarvTextEditorPropertyComponent : public TarvPropertyComponentBaseFullWidth,
                                        private juce::TextEditor::Listener
{
public:
    class Listener
    {
    public:
        virtual ~Listener() = default;
        virtual void textPropertyCommitted (TarvTextEditorPropertyComponent* row) = 0;

        virtual void textPropertyChanged (TarvTextEditorPropertyComponent*) {} // with each letter
    };

    TarvTextEditorPropertyComponent (const juce::String& text, Listener* rowListener);
    ~TarvTextEditorPropertyComponent() override;

    // Shows this setting from now on, follows it and changes it. Nothing calls this yet.
    void bindToSettings (const Tarv::BString& section, const Tarv::BString& key,
                         const Tarv::BString& defaultText = {});

    juce::String getText() const { return editor.getText(); }

    TarvTextEditor& getEditor() { return editor; }

    void refresh() override { loadFromSettings(); }

protected:
    virtual void loadFromSettings();
    virtual void storeToSettings();

private:
    Tarv::BString readSetting() const;
    void settingsChanged();

    void textEditorTextChanged (juce::TextEditor&) override;
    void textEditorEscapeKeyPressed (juce::TextEditor&) override;

    TarvTextEditor editor;
    Listener* const listener;
    Tarv::BString settingsSection, settingsKey, defaultValue;
    Tarv::BString storedText; // As last loaded or stored: other changes leave alone what is being typed.
    std::unique_ptr<SettingsWatcher> watcher;
};
