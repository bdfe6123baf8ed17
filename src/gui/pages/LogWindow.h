/*
 * Puts a LogWindowContent into a resizable dialog by overriding the hooks of ABaseDialog.
 */
#pragma once

#include "gui/pages/LogWindowContent.h"
#include "gui/toolkit/boxes/ABaseDialog.h"

// Shows the log in a separate window. Not used yet.
class LogWindow : public ABaseDialog
{
public:
    // boundsSection is a member of the base class, so it can't be set in the initialiser list.
    LogWindow() : ABaseDialog ("Tarv Network - Log") { boundsSection = "ErrorWindow"; }

protected:
    std::unique_ptr<juce::Component> getDialogContent() override
    {
        return std::make_unique<LogWindowContent>();
    }

    void initialiseWindow() override
    {
        setResizeLimits (250, 200, 100000, 100000);
        setResizable (true, true);
    }

    int getDefaultContentWidth() override { return 600; }
};
