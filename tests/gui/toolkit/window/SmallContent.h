#pragma once

#include "foundation/ApplicationSettings.h"
#include "gui/toolkit/look/WindowBounds.h"
#include "gui/toolkit/window/BWindow.h"

#include <string>
#include <vector>

// The small content of a main window. It records the calls that it gets, and restores the bounds of the
// window as the program does.
namespace support
{

class SmallContent : public BContentBase
{
public:
    SmallContent (std::vector<std::string>& notes, bool accepts) : calls (notes), acceptsStart (accepts)
    {
        preferredWidth = 400;
        preferredHeight = 300;
        child.setColour (juce::Label::backgroundColourId, juce::Colours::orange);
        child.setBounds (10, 10, 100, 30);
        child.addMouseListener (this, false);
        addAndMakeVisible (child);
    }

    ~SmallContent() override
    {
        removeAllChildren();
        calls.push_back (BWindow::mainWindow == nullptr ? "deleted" : "deleted too early");
    }

    void buildUI() override { calls.push_back ("build"); }

    bool startUp() override
    {
        calls.push_back ("start");
        auto& window = *BWindow::mainWindow;
        window.settingsSection = "Current";
        window.boundsKeyPrefix = "Main";
        restoreWindowBounds (window, nullptr, true, "Current", "Main", 400, 300);
        preferredWidth = getWidth();
        preferredHeight = getHeight();
        return acceptsStart;
    }

    void postStart() override
    {
        BContentBase::postStart();
        calls.push_back ("post");
    }

    bool backButtonPressed() override
    {
        calls.push_back ("back");
        return true;
    }

    void prepareShutdown() override { calls.push_back ("shutdown"); }

    void windowMinimisationChanged (bool minimised) override
    {
        calls.push_back (minimised ? "minimised" : "restored");
    }

    void windowVisibilityChanged (bool visible) override { calls.push_back (visible ? "shown" : "hidden"); }

    bool isResizable() override { return true; }

    juce::Label child;

private:
    std::vector<std::string>& calls;
    const bool acceptsStart;
};

class SmallWindow : public BWindow
{
public:
    explicit SmallWindow (std::vector<std::string>& notes, bool accepts = true) :
        BWindow ("Tarv Network"),
        calls (notes),
        acceptsStart (accepts)
    {
    }

    SmallContent& getContent() { return dynamic_cast<SmallContent&> (*getContentComponent()); }

protected:
    std::unique_ptr<BContentBase> createContent() override
    {
        return std::make_unique<SmallContent> (calls, acceptsStart);
    }

private:
    std::vector<std::string>& calls;
    const bool acceptsStart;
};

inline Tarv::ApplicationSettings::Section& windowSettings()
{
    return *Tarv::ApplicationSettings::getInstance()->getSection ("Current");
}

inline bool willStartHidden()
{
    return windowSettings().getBool ("StartMinimized", false);
}

} // namespace support
