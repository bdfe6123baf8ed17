#pragma once

#include "foundation/AppEvents.h"
#include "gui/toolkit/window/BWindow.h"

// The main window of this program.
class OEMWindow : public BWindow, private Tarv::AppEvents::Listener
{
public:
    explicit OEMWindow (const juce::String& title);
    ~OEMWindow() override;

    // Where a window can't be minimised, it is hidden if the icon brings it back.
    void minimiseButtonPressed() override;
    void closeButtonPressed() override;

    void parentHierarchyChanged() override;

protected:
    std::unique_ptr<BContentBase> createContent() override;

private:
    bool hasIcon() const;

    void suspended (Tarv::AppEvents*) override { suspend(); }

    void resumed (Tarv::AppEvents*) override { resume(); }
};
