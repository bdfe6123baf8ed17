#include "app/ProductLinks.h"
#include "app/panel/BContentPanel.h"
#include "engine/KsMaster.h"
#include "foundation/ApplicationSettings.h"
#include "foundation/BIniFile.h"
#include "foundation/DateText.h"
#include "foundation/JuceText.h"
#include "gui/toolkit/boxes/DialogBoxW.h"

using Tarv::BString;

static constexpr const char* importFolderKey = "ImportSettingsLastDir";
static constexpr const char* exportFolderKey = "ExportSettingsLastDir";
static constexpr const char* filePattern = "*.tkss";

static Tarv::ApplicationSettings::Section& currentSettings()
{
    return *Tarv::ApplicationSettings::getInstance()->getSection ("Current");
}

// The first that is stored.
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

void BContentPanel::importSettings()
{
    fileChooser = std::make_unique<juce::FileChooser> (
        "Select a settings file", startFolder ({ importFolderKey, exportFolderKey }), filePattern);
    fileChooser->launchAsync (juce::FileBrowserComponent::openMode
                                  | juce::FileBrowserComponent::canSelectFiles,
                              [] (const juce::FileChooser& chooser)
                              {
                                  const auto file = chooser.getResult();
                                  if (file == juce::File())
                                      return;
                                  rememberFolder (importFolderKey, file);
                                  importSettingsFrom (file);
                              });
}

void BContentPanel::exportSettings()
{
    const auto name =
        BString::format ("%s Settings %s.tkss", productName, Tarv::formatDate (std::time (nullptr)).c_str());
    fileChooser = std::make_unique<juce::FileChooser> (
        "Enter a name for the settings file",
        startFolder ({ exportFolderKey }).getChildFile (Tarv::toJuce (name)), filePattern);
    fileChooser->launchAsync (juce::FileBrowserComponent::saveMode
                                  | juce::FileBrowserComponent::canSelectFiles
                                  | juce::FileBrowserComponent::warnAboutOverwriting,
                              [] (const juce::FileChooser& chooser)
                              {
                                  const auto file = chooser.getResult();
                                  if (file == juce::File())
                                      return;
                                  rememberFolder (exportFolderKey, file);
                                  exportSettingsTo (file);
                              });
}

// Nobody shall believe that he has a copy of his settings when he has none.
static void reportError (const char* what, const BString& path)
{
    const auto text = BString::format ("Cannot %s settings file '%s'.", what, path.c_str());
    Tarv::logError (text);
    DialogBoxW::showError (text);
}

void BContentPanel::importSettingsFrom (const juce::File& file)
{
    Tarv::BIniFile settings;
    settings.path = Tarv::fromJuce (file.getFullPathName());
    if (settings.loadFile() && ! settings.isEmpty())
        Tr::KsMaster::getInstance()->importSettings (settings);
    else
        reportError ("read", settings.path);
}

// A file that is there stays until the new one is complete.
void BContentPanel::exportSettingsTo (const juce::File& file)
{
    Tarv::BIniFile settings;
    settings.path = Tarv::fromJuce (file.getFullPathName());
    Tr::KsMaster::getInstance()->exportSettings (settings);
    if (! settings.save())
        reportError ("write", settings.path);
}
