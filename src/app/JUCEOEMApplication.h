#pragma once

#include "app/HubProgram.h"
#include "app/OEMWindow.h"
#include "platform/desktop_watcher.h"
#include "platform/display.h"

#include <memory>
#include <thread>

// The program on a desktop, with a main window.
class JUCEOEMApplication : public juce::JUCEApplication
{
public:
    // Runs the program and returns its exit code.
    static int run (int count, char** arguments);

    const juce::String getApplicationName() override;
    const juce::String getApplicationVersion() override;

    // SecondStarts::becomeTheHub has already looked for a running hub.
    bool moreThanOneInstanceAllowed() override { return true; }

    void initialise (const juce::String&) override;
    void shutdown() override;
    bool backButtonPressed() override;

private:
    void startHub();

    static inline const char* programAsTyped = nullptr;
    std::unique_ptr<platform::LateEvents> lateEvents;
    std::unique_ptr<platform::DesktopWatcher> desktopWatcher;
    std::unique_ptr<HubProgram> hub;
    std::unique_ptr<OEMWindow> mainWindow;
    std::thread tasks; // passes the tasks of MainThread to the message loop
};
