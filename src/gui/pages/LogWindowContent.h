#pragma once

#include "foundation/ErrorMessageCallback.h"
#include "gui/pages/LogWindowEditorComponent.h"
#include "gui/toolkit/panels/DefaultWindowContent.h"
#include "gui/toolkit/panels/ResizeGrip.h"
#include "gui/toolkit/widgets/TarvOutlineToggleButton.h"
#include "midi/ports/MIDIMessageListener.h"

#include <atomic>
#include <memory>

// The log as it is written: errors, with "verbose" also the rest, and with "i/o" every MIDI message that
// passes a port. It makes nobody wait who logs or plays.
class LogWindowContent : public DefaultWindowContent,
                         private juce::Button::Listener,
                         private Tarv::ErrorMessageCallback,
                         private Tr::MIDIMessageListener
{
public:
    LogWindowContent();
    ~LogWindowContent() override;

    // For a part of another window, with small buttons above the text.
    void setCompactLayout (bool shouldBeCompact);

    // Room at the left and right, and above and below.
    void setSpacing (int newMargin, int newSpacing);

    // Makes a bar at the top that changes the height. It belongs to this content; null before that.
    void addResizeGrip (bool collapsible);

    bool hasText() const { return document.getNumCharacters() > 0; }

    ResizeGrip* getResizeGrip() const { return resizeGrip.get(); }

    // Takes switches, size and font from this section of the settings, and keeps them there.
    void loadSettings (const Tarv::BString& section);

    void setVerbose (bool on);
    void setMonitorIO (bool on);
    void setMonitorPing (bool on);
    void setMonitorHex (bool on);

private:
    void layoutContent() override;
    void placeButtons (int y);
    void buttonClicked (juce::Button* button) override;
    void makeCloseButton();
    void setSwitch (juce::Button& button, std::atomic<bool>& state, const char* key, bool on);
    void updateMonitorRegistration();
    void leaveMidiManager();

    // Any thread.
    void onMessage (int level, const Tarv::BString& text) override;
    void receive (Tr::MIDIAlias* alias, Tr::MIDIMessage& message, bool& goOn) override;

    bool compact = false;
    int margin = 10, spacing = 10;
    Tarv::BString settingsSection;
    std::atomic<bool> verbose{ false }, showIO{ false }, showPing{ false }, showHex{ false };

    juce::CodeDocument document; // The editor uses it until its end.
    LogWindowEditorComponent editor{ document };
    TarvButton clearButton{ "clear" };
    TarvOutlineToggleButton verboseButton{ "verbose" }, ioButton{ "i/o" }, hexButton{ "hex" },
        pingButton{ "ping" };
    std::unique_ptr<juce::Button> closeButton;
    std::unique_ptr<ResizeGrip> resizeGrip;
};
