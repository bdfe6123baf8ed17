#include "app/panel/SettingsTransfer.h"

#include "app/ProductLinks.h"
#include "engine/KsMaster.h"
#include "foundation/ApplicationSettings.h"
#include "foundation/BIniFile.h"
#include "foundation/DateText.h"
#include "foundation/ErrorMessageCallback.h"
#include "foundation/juce/FileDialog.h"
#include "foundation/juce/JuceText.h"
#include "gui/toolkit/boxes/DialogBoxW.h"

using Tarv::BString;

static constexpr const char* importFolderKey = "ImportSettingsLastDir";
static constexpr const char* exportFolderKey = "ExportSettingsLastDir";
static constexpr const char* filePattern = "*.tkss";
static constexpr const char* extension = filePattern + 1;

static Tarv::ApplicationSettings::Section& currentSettings()
{
    return *Tarv::ApplicationSettings::getInstance()->getSection ("Current");
}

// Returns the first of these folders that is stored, or the user's home folder.
static juce::File startFolder (std::initializer_list<const char*> keys)
{
    for (const auto* key : keys)
        if (const auto folder = currentSettings().getString (key); ! folder.isEmpty())
            return juce::File (Tarv::toJuce (folder));
    return juce::File::getSpecialLocation (juce::File::userHomeDirectory);
}

static void rememberFolder (const char* key, const juce::File& file)
{
    currentSettings().setString (key, Tarv::fromJuce (file.getParentDirectory().getFullPathName()));
}

void SettingsTransfer::importSettings()
{
    fileChooser = Tarv::openFileDialog (
        "Select a settings file", startFolder ({ importFolderKey, exportFolderKey }), filePattern,
        juce::FileBrowserComponent::openMode | juce::FileBrowserComponent::canSelectFiles,
        [] (const juce::Array<juce::File>& chosen)
        {
            rememberFolder (importFolderKey, chosen[0]);
            importSettingsFrom (chosen[0]);
        });
}

// Appends the extension if it is missing, because the import shows only files that have it. The dialog has
// asked only whether to replace a file with the typed name.
static void exportSettingsAs (const juce::File& typed)
{
    if (typed.hasFileExtension (extension))
        return SettingsTransfer::exportSettingsTo (typed);
    const auto file = typed.getSiblingFile (typed.getFileName() + extension);
    if (! file.exists())
        return SettingsTransfer::exportSettingsTo (file);
    DialogBoxW::confirmAsync ("There is already a file \"" + file.getFileName()
                                  + "\".\nDo you want to replace it?",
                              [file] (bool confirmed, const DialogBoxW::ReturnInfo&)
                              {
                                  if (confirmed)
                                      SettingsTransfer::exportSettingsTo (file);
                              });
}

void SettingsTransfer::exportSettings()
{
    const auto name = BString::format ("%s Settings %s%s", productName,
                                       Tarv::formatDate (std::time (nullptr)).c_str(), extension);
    fileChooser = Tarv::openFileDialog (
        "Enter a name for the settings file",
        startFolder ({ exportFolderKey }).getChildFile (Tarv::toJuce (name)), filePattern,
        juce::FileBrowserComponent::saveMode | juce::FileBrowserComponent::canSelectFiles
            | juce::FileBrowserComponent::warnAboutOverwriting,
        [] (const juce::Array<juce::File>& chosen)
        {
            rememberFolder (exportFolderKey, chosen[0]);
            exportSettingsAs (chosen[0]);
        });
}

// Shows the error in a box as well, so that users don't rely on a copy of their settings that doesn't exist.
static void reportError (const char* what, const BString& path)
{
    const auto text = BString::format ("Can't %s the settings file \"%s\".", what, path.c_str());
    Tarv::logError (text);
    DialogBoxW::showError (text);
}

void SettingsTransfer::importSettingsFrom (const juce::File& file)
{
    Tarv::BIniFile settings;
    settings.path = Tarv::fromJuce (file.getFullPathName());
    if (settings.loadFile() && ! settings.isEmpty())
        Tr::KsMaster::getInstance()->importSettings (settings);
    else
        reportError ("read", settings.path);
}

// An existing file is replaced only when the new one is complete.
void SettingsTransfer::exportSettingsTo (const juce::File& file)
{
    Tarv::BIniFile settings;
    settings.path = Tarv::fromJuce (file.getFullPathName());
    Tr::KsMaster::getInstance()->exportSettings (settings);
    if (! settings.save())
        reportError ("write", settings.path);
}
