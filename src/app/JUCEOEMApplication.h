#pragma once

#include "app/HubProgram.h"
#include "app/OEMWindow.h"
#include "platform/desktop_watcher.h"
#include "platform/display.h"

#include <memory>
#include <thread>

// The program on a desktop: its main window from the start to the end.
class JUCEOEMApplication : public juce::JUCEApplication
{
public:
    // Runs it. Returns the code that the process ends with.
    static int run (int count, char** arguments);

    const juce::String getApplicationName() override;
    const juce::String getApplicationVersion() override;

    // becomeTheHub() has looked for others, and handed the words to them.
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
    std::thread tasks; // hands over what comes for the main thread
};
