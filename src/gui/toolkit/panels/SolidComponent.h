#pragma once

#include <atomic>
#include <juce_gui_basics/juce_gui_basics.h>
#include <memory>

// Base of nearly every panel: fills itself with the background colour, places its children in
// layoutContent() and can be laid out anew from any thread. All else belongs to the message thread.
class SolidComponent : public juce::Component, protected juce::AsyncUpdater
{
public:
    explicit SolidComponent (const juce::String& name = {});
    explicit SolidComponent (juce::Colour background);
    ~SolidComponent() override;

    // At once on the message thread, else soon. Any thread.
    virtual void updateLayout();

    // Soon; several requests give one layout. Any thread.
    void requestLayout();

    // Shows a child and deletes it with this panel.
    template <typename Child>
    Child* adopt (std::unique_ptr<Child> child)
    {
        deleteChildrenOnDestruction = true;
        addAndMakeVisible (child.get());
        return child.release();
    }

    void paint (juce::Graphics& g) override;
    void resized() override; // Override layoutContent() instead.

    // Draws no line at its top, or no separator.
    bool hideTopLine = false;

    // The main window puts no alerts below this page's top bar.
    bool noTopBarAccessory = false;

protected:
    virtual void paintBackground (juce::Graphics& g, juce::Colour colour);

    // Places the children. A panel that is laid out by its width may set its own height here.
    virtual void layoutContent() {}

    void handleAsyncUpdate() override;

    // For destructors of panels that listen to their children.
    void deleteChildren();

    bool deleteChildrenOnDestruction = false;
    bool widthDrivenLayout = false; // Its height follows from its width: lay out when that changes.

private:
    int lastLayoutWidth = 0;
    bool layoutRunning = false;
    std::atomic<bool> layoutPending{ false };
};
