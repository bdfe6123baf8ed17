#pragma once

#include "foundation/ErrorMessageCallback.h"
#include "gui/pages/LogWindowEditorComponent.h"
#include "gui/toolkit/panels/DefaultWindowContent.h"
#include "gui/toolkit/panels/ResizeGrip.h"
#include "gui/toolkit/widgets/TarvOutlineToggleButton.h"
#include "midi/ports/MIDIMessageListener.h"

#include <atomic>
#include <memory>

// Shows errors as soon as they are logged. With "verbose", it also shows other messages of the log, and with
// "i/o" every MIDI message that passes a port. Threads that log or send MIDI never wait for this view.
class LogWindowContent : public DefaultWindowContent,
                         private juce::Button::Listener,
                         private Tarv::ErrorMessageCallback,
                         private Tr::MIDIMessageListener
{
public:
    LogWindowContent();
    ~LogWindowContent() override;

    // Places small buttons above the text, for use inside another window.
    void setCompactLayout (bool shouldBeCompact);

    // `newMargin` is the space at the left and right, `newSpacing` that above and below.
    void setSpacing (int newMargin, int newSpacing);

    // Adds a bar at the top by which the user changes the height. getResizeGrip() returns null before this
    // call.
    void addResizeGrip (bool collapsible);

    bool hasText() const { return document.getNumCharacters() > 0; }

    ResizeGrip* getResizeGrip() const { return resizeGrip.get(); }

    // Loads switches, size and font from this section of the settings, and stores later changes there.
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

    // Called on any thread.
    void onMessage (int level, const Tarv::BString& text) override;
    void receive (Tr::MIDIAlias* alias, Tr::MIDIMessage& message, bool& goOn) override;

    bool compact = false;
    int margin = 10, spacing = 10;
    Tarv::BString settingsSection;
    std::atomic<bool> verbose{ false }, showIO{ false }, showPing{ false }, showHex{ false };

    juce::CodeDocument document; // declared before the editor, which uses it until it is destroyed
    LogWindowEditorComponent editor{ document };
    TarvButton clearButton{ "clear" };
    TarvOutlineToggleButton verboseButton{ "verbose" }, ioButton{ "i/o" }, hexButton{ "hex" },
        pingButton{ "ping" };
    std::unique_ptr<juce::Button> closeButton;
    std::unique_ptr<ResizeGrip> resizeGrip;
};
