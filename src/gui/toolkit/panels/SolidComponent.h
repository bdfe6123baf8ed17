#pragma once

#include <atomic>
#include <juce_gui_basics/juce_gui_basics.h>
#include <memory>

// Base of nearly every panel. It fills itself with the background colour, and places its children in
// layoutContent(). Any thread can request a layout. Everything else must be called on the message thread.
class SolidComponent : public juce::Component, protected juce::AsyncUpdater
{
public:
    explicit SolidComponent (const juce::String& name = {});
    explicit SolidComponent (juce::Colour background);
    ~SolidComponent() override;

    // Lays out the children, at once on the message thread, and soon on other threads. Thread-safe.
    virtual void updateLayout();

    // Lays out the children soon, once for several requests. Thread-safe.
    void requestLayout();

    // Shows the child. The panel deletes it in its destructor.
    template <typename Child>
    Child* adopt (std::unique_ptr<Child> child)
    {
        deleteChildrenOnDestruction = true;
        addAndMakeVisible (child.get());
        return child.release();
    }

    void paint (juce::Graphics& g) override;
    void resized() override; // override layoutContent() instead

    // Whether a derived class that draws a line at its top, or as a separator, hides this line.
    bool hideTopLine = false;

    // Whether the main window shows no alerts below the top bar of this page.
    bool noTopBarAccessory = false;

protected:
    virtual void paintBackground (juce::Graphics& g, juce::Colour colour);

    // Places the children. If `widthDrivenLayout` is set, it can also set the panel's height.
    virtual void layoutContent() {}

    void handleAsyncUpdate() override;

    // Call this in the destructor of a panel that listens to its children.
    void deleteChildren();

    bool deleteChildrenOnDestruction = false;
    // Whether the height depends on the width, so that only a new width causes a layout.
    bool widthDrivenLayout = false;

private:
    int lastLayoutWidth = 0;
    bool layoutRunning = false;
    std::atomic<bool> layoutPending{ false };
};
