#include "app/panel/TarvNetContentPanel.h"
#include "foundation/ApplicationSettings.h"
#include "foundation/CompareText.h"
#include "gui/toolkit/boxes/DialogBoxW.h"
#include "midi/virtual/UserPorts.h"
#include "qtmnp/hub/NetMidiManagerImpl.h"
#include "qtmnp/wire/LegacyNetSuffix.h"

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
            "From now on, the '- Net' suffix for connections to a TarvBox are not used anymore. If you "
            "require the virtual MIDI port names to end with '- Net' for your TarvBox(es), please click YES "
            "below.\n\n"
            "This legacy mode will keep on adding the '- Net' suffix for TarvBox virtual MIDI port names. "
            "You can always enable or disable it in the Virtual MIDI Port settings page.\n\n"
            "Do you want to enable legacy mode now?")))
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
