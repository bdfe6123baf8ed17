#include "app/panel/TarvNetContentPanel.h"
#include "foundation/ApplicationSettings.h"
#include "foundation/CompareText.h"
#include "gui/toolkit/boxes/DialogBoxW.h"
#include "midi/virtual/UserPorts.h"
#include "netmidi/settings/LegacyNetSuffix.h"
#include "qtmnp/hub/NetMidiManagerImpl.h"

static constexpr const char* legacyModeKey = "LegacyTarvBoxSuffixNet";

void TarvNetContentPanel::migrateSettings()
{
    askForLegacySuffix();
    remindOfUpdateChecks();
}

void TarvNetContentPanel::askForLegacySuffix()
{
    auto* section = Tarv::ApplicationSettings::getInstance()->getSection ("MIDI.network");
    if (! asksForLegacySuffix (lastRunVersion, Tr::wasLegacyNetSuffixSeen(),
                               section->getBool (legacyModeKey, false)))
        return;
    if (! DialogBoxW::askYesNoCancel (juce::String (
            "The names of the virtual MIDI ports for a TarvBox no longer end with \"- Net\". But your songs "
            "may need the old names.\n\nDo you want to keep the old names? You can change this later in the "
            "Virtual MIDI Port Settings.")))
        return removeLegacyPorts();

    // Restart the server, so that peers connect again and get ports with the other names.
    auto* hub = Tr::NetMidiManagerImpl::getInstance();
    const bool wasRunning = hub->isServerRunning();
    if (wasRunning)
        hub->shutdown();
    section->setBool (legacyModeKey, true);
    if (wasRunning)
        hub->startServer();
}

bool TarvNetContentPanel::asksForLegacySuffix (const Tarv::BString& lastVersion, bool isSuffixSeen,
                                               bool isLegacyMode)
{
    return isSuffixSeen && ! isLegacyMode && Tarv::compareVersions (lastVersion, "1.4.7") <= 0;
}

void TarvNetContentPanel::removeLegacyPorts()
{
    for (const auto& name : Tr::UserPorts::read().list)
        if (name.endsWith (Tr::legacyNetSuffix))
            Tr::UserPorts::remove (name);
}
