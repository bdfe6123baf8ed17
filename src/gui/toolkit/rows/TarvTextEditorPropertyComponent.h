#pragma once

#include "foundation/BString.h"
#include "gui/toolkit/rows/SettingsWatcher.h"
#include "gui/toolkit/rows/TarvPropertyComponentBaseFullWidth.h"
#include "gui/toolkit/widgets/TarvTextEditor.h"

#include <memory>

// A row with a single-line text editor. The text is committed when the user has finished typing. Escape
// restores the stored text.
class TarvTextEditorPropertyComponent : public TarvPropertyComponentBaseFullWidth,
                                        private juce::TextEditor::Listener
{
public:
    class Listener
    {
    public:
        virtual ~Listener() = default;
        virtual void textPropertyCommitted (TarvTextEditorPropertyComponent* row) = 0;

        virtual void textPropertyChanged (TarvTextEditorPropertyComponent*) {} // called for each letter
    };

    TarvTextEditorPropertyComponent (const juce::String& text, Listener* rowListener);
    ~TarvTextEditorPropertyComponent() override;

    // From now on, the row shows and changes this setting. It follows the setting if that changes elsewhere.
    // Not used yet.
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
    // The text that was last loaded or stored. The editor is updated only if the setting differs from it, so
    // that a change of another setting doesn't replace what the user is typing.
    Tarv::BString storedText;
    std::unique_ptr<SettingsWatcher> watcher;
};
