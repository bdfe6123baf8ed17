#pragma once

#include <juce_gui_basics/juce_gui_basics.h>
#include <memory>

// Copies the settings to a file that the user chooses, and reads them from one. Message thread only.
class SettingsTransfer
{
public:
    // Both ask the user for the file, and return at once.
    void importSettings();
    void exportSettings();

    // If the file can't be read or written, both show an error and change nothing.
    static void importSettingsFrom (const juce::File& file);
    static void exportSettingsTo (const juce::File& file);

private:
    std::unique_ptr<juce::FileChooser> fileChooser; // while a dialog is open, and until the next one
};
