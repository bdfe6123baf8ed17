#pragma once

#include "foundation/BString.h"
#include "gui/toolkit/look/WindowPlace.h"

#include <atomic>
#include <memory>

// Base of windows beside the main one. It creates its content when that is first needed, and remembers its
// place. Escape and the close button hide it. Message thread only, except for setVisible(). Not used yet.
class ABaseDialog : public juce::DialogWindow, private juce::AsyncUpdater, private juce::ComponentListener
{
public:
    explicit ABaseDialog (const juce::String& title);
    ~ABaseDialog() override;

    // Shows the window in front of all others. If `modal` is set, it returns when the window is closed.
    virtual void open();

    // Thread-safe.
    void setVisible (bool shouldBeVisible) override;

    void closeButtonPressed() override;
    void resized() override;
    void moved() override;
    int getDesktopWindowStyleFlags() const override;

    bool modal = false;
    bool deleteContentWhenHidden = false; // the next open() creates a new one

    // Without a stored place, the window appears over the window that contains this component.
    juce::Component::SafePointer<juce::Component> owner;

    // Where the window's place is stored: a section of the settings, and the beginning of the keys. Empty:
    // nowhere.
    Tarv::BString boundsSection, boundsKeyPrefix;

protected:
    virtual std::unique_ptr<juce::Component> getDialogContent() = 0;

    // Called once, before the first content is created. It can limit the window's size, for example.
    virtual void initialiseWindow() = 0;

    virtual int getDefaultContentWidth() { return 300; }

    virtual int getDefaultContentHeight() { return 400; }

    virtual void positionWindow();

    virtual void aboutToOpen() {}

    virtual void contentAboutToBeDeleted() {}

    virtual void storeBounds();

private:
    enum Request
    {
        none,
        show,
        hide
    };

    void prepare();
    void hideContent();
    void handleAsyncUpdate() override;
    void componentVisibilityChanged (juce::Component& content) override;

    std::atomic<Request> request{ none };
    bool prepared = false;
    WindowPlace place{ *this };
};
