#pragma once

#include "foundation/BString.h"
#include "gui/toolkit/look/WindowPlace.h"

#include <atomic>
#include <memory>

// Base of windows beside the main one. The content is made when it is first needed, and the window's place is
// remembered. Escape and the close button hide it. Message thread only, but for setVisible().
// Nothing calls this yet.
class ABaseDialog : public juce::DialogWindow, private juce::AsyncUpdater, private juce::ComponentListener
{
public:
    explicit ABaseDialog (const juce::String& title);
    ~ABaseDialog() override;

    // Shows it in front of all others. A modal one returns when it is closed.
    virtual void open();

    // Any thread.
    void setVisible (bool shouldBeVisible) override;

    void closeButtonPressed() override;
    void resized() override;
    void moved() override;
    int getDesktopWindowStyleFlags() const override;

    bool modal = false;
    bool deleteContentWhenHidden = false; // The next time a new one is asked for.

    // Without a stored place it appears over the window that holds this component.
    juce::Component::SafePointer<juce::Component> owner;

    // Where its place is kept: a section of the settings, and what the keys begin with. Empty: nowhere.
    Tarv::BString boundsSection, boundsKeyPrefix;

protected:
    virtual std::unique_ptr<juce::Component> getDialogContent() = 0;

    // Once, before the first content is there: limits of the size, for example.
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
