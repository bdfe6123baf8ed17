#pragma once

#include "foundation/BString.h"
#include "gui/toolkit/look/WindowPlace.h"

#include <atomic>
#include <memory>

// Base of windows beside the main one. The content is created when it is first needed. The place of the
// window can be stored in the settings. Escape and the close button hide the window. Message thread only,
// except for setVisible(). Not used yet.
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

    // The section of the settings that stores the window's place, and the beginning of the keys. If the
    // section is empty, the place isn't stored.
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
