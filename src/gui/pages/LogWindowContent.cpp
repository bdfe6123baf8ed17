/*
 * Shows log messages and MIDI traffic as text, with buttons that select what is shown. Callbacks
 * from any thread read the atomic switches, let LogLines build a line and hand it to the editor.
 * Each switch is changed through one function that keeps the flag, the button and the stored
 * setting in step. The i/o and ping switches also act outside the view, on the MIDI manager and
 * the logger. Changes are stored only after loadSettings() has named a section.
 */
#include "gui/pages/LogWindowContent.h"

#include "foundation/ApplicationSettings.h"
#include "foundation/BLogger.h"
#include "gui/pages/LogLines.h"
#include "gui/toolkit/pictures/BImageButton.h"
#include "midi/ports/MidiManager.h"

#include <algorithm>

LogWindowContent::LogWindowContent()
{
    addAndMakeVisible (editor);
    clearButton.setStyle ({ .drawOutline = true, .noFill = true, .outlineThickness = 1.0f });
    for (auto* button : std::initializer_list<juce::Button*>{ &clearButton, &verboseButton, &ioButton,
                                                              &hexButton, &pingButton })
    {
        button->addListener (this);
        addAndMakeVisible (button);
    }
    ioButton.setTooltip ("Show the MIDI messages that come in and go out");
    pingButton.setTooltip ("Show how network connections ask whether the other side is still there");
    hexButton.setTooltip ("Show MIDI messages as hexadecimal numbers");
    makeCloseButton();
    // Comes last, because from here on other threads may call onMessage(), which needs the
    // finished members.
    addGlobal (this);
}

// After the first two calls, no thread is inside a callback of this object.
LogWindowContent::~LogWindowContent()
{
    removeGlobal (this);
    leaveMidiManager();
    // These flags belong to the logger and not to this view, so they would stay on after the view
    // is gone.
    if (auto* logger = Tarv::BLogger::getExisting())
        logger->logIO = logger->logIOPing = false;
}

void LogWindowContent::makeCloseButton()
{
    if (compact)
    {
        auto picture = std::make_unique<BImageButton> ("close");
        picture->setImages ("close_button_light.svg");
        picture->setInsets (juce::BorderSize<int> (4));
        // Also called when the layout changes. The assignment destroys the previous button, so the
        // new one needs its own listener and parent below, and gets its bounds at the next layout.
        closeButton = std::move (picture);
    }
    else
        closeButton = std::make_unique<TarvButton> ("close");
    closeButton->addListener (this);
    addAndMakeVisible (*closeButton);
}

void LogWindowContent::setCompactLayout (bool shouldBeCompact)
{
    if (compact == shouldBeCompact)
        return;
    compact = shouldBeCompact;
    makeCloseButton();
    updateLayout();
}

void LogWindowContent::setSpacing (int newMargin, int newSpacing)
{
    margin = newMargin;
    spacing = newSpacing;
    updateLayout();
}

void LogWindowContent::addResizeGrip (bool collapsible)
{
    // A second call changes nothing, not even `collapsible`.
    if (resizeGrip != nullptr)
        return;
    ResizeGrip::Options options;
    options.collapsible = collapsible;
    options.keyPrefix = "LogWindow";
    // Still empty if loadSettings() hasn't been called. That function then passes the section on
    // to the grip and loads its state again, so both orders of the calls work.
    options.settingsSection = settingsSection;
    resizeGrip = std::make_unique<ResizeGrip> (*this, options);
    resizeGrip->setSize (getWidth(), 10);
    addAndMakeVisible (*resizeGrip);
    resizeGrip->loadState();
    updateLayout();
}

//==============================================================================
void LogWindowContent::loadSettings (const Tarv::BString& section)
{
    // Must be set before the switches below, because each of them stores its value in this
    // section. A key that is missing is thereby stored as false.
    settingsSection = section;
    editor.setSettingsSection (section);
    if (resizeGrip != nullptr)
    {
        auto options = resizeGrip->getOptions();
        options.settingsSection = section;
        resizeGrip->setOptions (options);
        resizeGrip->loadState();
    }
    const auto* stored = Tarv::ApplicationSettings::getInstance()->getSection (section);
    setVerbose (stored->getBool ("Verbose", false));
    setMonitorIO (stored->getBool ("IO", false));
    setMonitorPing (stored->getBool ("IOPing", false));
    setMonitorHex (stored->getBool ("IOHex", false));
}

void LogWindowContent::setSwitch (juce::Button& button, std::atomic<bool>& state, const char* key, bool on)
{
    state = on;
    // Sends no notification, since buttonClicked() would otherwise call the setter again.
    button.setToggleState (on, juce::dontSendNotification);
    auto* settings = Tarv::ApplicationSettings::getExisting();
    if (settings != nullptr && ! settingsSection.isEmpty())
        settings->getSection (settingsSection)->setBool (key, on);
}

void LogWindowContent::setVerbose (bool on)
{
    setSwitch (verboseButton, verbose, "Verbose", on);
}

void LogWindowContent::setMonitorHex (bool on)
{
    setSwitch (hexButton, showHex, "IOHex", on);
}

void LogWindowContent::setMonitorIO (bool on)
{
    // The flag must be set first, because updateMonitorRegistration() reads it.
    setSwitch (ioButton, showIO, "IO", on);
    updateMonitorRegistration();
}

void LogWindowContent::setMonitorPing (bool on)
{
    setSwitch (pingButton, showPing, "IOPing", on);
    updateMonitorRegistration();
}

void LogWindowContent::updateMonitorRegistration()
{
    // Only "i/o" makes this view a MIDI listener. "ping" alone just sets the logger's flag, and
    // its lines can then arrive through onMessage().
    if (showIO)
    {
        Tr::MidiManager::instance()->addMessageListener (this);
        Tr::MidiManager::instance()->addOutputListener (this);
    }
    else
        leaveMidiManager();
    if (auto* logger = Tarv::BLogger::getExisting())
    {
        logger->logIO = showIO.load();
        logger->logIOPing = showPing.load();
    }
}

void LogWindowContent::leaveMidiManager()
{
    // If there is no manager, nothing is registered, so none is created just to leave it.
    if (auto* manager = Tr::MidiManager::getExisting())
    {
        manager->messageListeners.remove (this);
        manager->outputListeners.remove (this);
    }
}

//==============================================================================
void LogWindowContent::onMessage (int level, const Tarv::BString& text)
{
    // The switch is read for each message, so a change applies to the next line. Lines that are
    // already shown stay.
    if (auto line = LogLines::forMessage (level, text, verbose))
        editor.appendLine (std::move (*line));
}

// The unnamed flag is left unchanged, so that watching a message has no influence on what happens
// to it next.
void LogWindowContent::receive (Tr::MIDIAlias* alias, Tr::MIDIMessage& message, bool&)
{
    if (auto line = LogLines::forMidi (alias, message, showHex))
        editor.appendLine (std::move (*line));
}

void LogWindowContent::buttonClicked (juce::Button* button)
{
    // A toggle button has already switched when this is called, so this is the new state. It has
    // no meaning for "clear" and "close".
    const bool on = button->getToggleState();
    if (button == closeButton.get())
    {
        if (resizeGrip != nullptr && resizeGrip->getOptions().collapsible)
            resizeGrip->collapse();
        else
            setVisible (false);
    }
    else if (button == &clearButton)
        editor.clear();
    else if (button == &verboseButton)
        setVerbose (on);
    else if (button == &ioButton)
        setMonitorIO (on);
    else if (button == &pingButton)
        setMonitorPing (on);
    else if (button == &hexButton)
        setMonitorHex (on);
}

//==============================================================================
void LogWindowContent::layoutContent()
{
    const int rowHeight = compact ? 20 : 30;
    const int gap = compact ? 2 : spacing / 2;
    const int innerWidth = getWidth() - 2 * margin;

    int top = spacing;
    if (resizeGrip != nullptr)
    {
        // Centres the grip in the space above the content. With a spacing of 20 and a grip 10
        // high, `room` is 5 and `top` becomes 20, the same as without a grip. A grip higher than
        // the spacing moves the content down.
        const int room = std::max (0, (spacing - resizeGrip->getHeight()) / 2);
        resizeGrip->setBounds (margin, room, innerWidth, resizeGrip->getHeight());
        top = resizeGrip->getBottom() + room;
    }
    // The compact layout has the buttons above the text, the other one below it. With a height of
    // 300, spacing 10 and no grip, the normal text spans 10 to 255 and the buttons start at 260.
    // In the compact layout the buttons start at 10 and the text spans 32 to 290.
    const int rowY = compact ? top : getHeight() - top - rowHeight;
    const int textY = compact ? top + gap + rowHeight : top;
    const int textHeight = getHeight() - top - spacing - gap - rowHeight;
    // Text with a height of 10 or less is hidden, and the height is kept from becoming negative
    // when the view is almost closed.
    editor.setVisible (textY < getHeight() && textHeight > 10);
    editor.setBounds (margin, textY, innerWidth, std::max (0, textHeight));
    placeButtons (rowY);
}

void LogWindowContent::placeButtons (int y)
{
    const int height = compact ? 20 : 30;
    // Matters for the compact layout, where `y` is counted from the top and can lie below the edge
    // of a collapsed view. In the normal layout `y` is counted from the bottom, so it stays above
    // that edge.
    const bool isShown = y < getHeight();
    int x = margin;
    for (TarvButton* button : std::initializer_list<TarvButton*>{ &clearButton, &verboseButton, &ioButton,
                                                                  &pingButton, &hexButton })
    {
        // The buttons are narrower than usual, to leave space for "close".
        const int width = button->getBestWidthForHeight (height) - (compact ? 0 : 10);
        button->setBounds (x, y, width, height);
        button->setVisible (isShown);
        x += width + (compact ? 2 : spacing / 2);
    }
    // The compact button is a square of 20 for the picture. It is placed from the right edge,
    // independently of the row of buttons at the left.
    const int closeWidth = compact ? height : 60;
    closeButton->setBounds (getWidth() - margin - closeWidth, y, closeWidth, height);
    closeButton->setVisible (isShown);
}
