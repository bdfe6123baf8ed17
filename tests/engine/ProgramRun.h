#pragma once

#include "engine/KsMaster.h"
#include "foundation/Alerts.h"
#include "foundation/ApplicationSettings.h"
#include "midi/devices/DeviceTypes.h"
#include "midi/ports/MidiManager.h"
#include "midi/routing/MIDIAliasManager.h"
#include "midi/routing/MIDIRouteSetsAuto.h"
#include "midi/routing/MIDIRouter.h"
#include "midi/serial/SerialMIDIFactory.h"
#include "midi/serial/SerialPortManagerFactory.h"
#include "midi/virtual/ZMIDIFactory.h"
#include "netmidi/ports/PeerPortKeeper.h"
#include "support/PseudoTerminal.h"

#include <filesystem>
#include <string>

namespace Tr
{

// One run of the program, with only the serial ports of the test. The destructor ends the program properly
// and deletes all singletons, so that the next run knows only what is in the settings file.
class ProgramRun
{
public:
    explicit ProgramRun (const std::string& commands = {}) : master (*KsMaster::getInstance())
    {
        DeviceTypes::registerFactory (&serialPorts);
        KsMasterBase::addMasterListener (&serialPorts);
        words.splitCommandLine ("-settings " + settingsPath() + " " + commands);
        master.parseOptions (words);
        routeSets.start();
    }

    ~ProgramRun()
    {
        delete &master;
        delete PeerPortKeeper::getExisting(); // first, because its thread uses the objects below
        delete SerialMIDIFactory::getExisting();
        delete MidiManager::getExisting();
        delete ZMIDIFactory::getExisting();
        delete DeviceTypes::getExisting();
        delete MIDIRouter::getExisting();
        delete MIDIAliasManager::getExisting();
        delete Tarv::Alerts::getExisting();
        delete Tarv::ApplicationSettings::getExisting();
    }

    static std::string settingsPath()
    {
        return (std::filesystem::temp_directory_path() / "hub.tkss").string();
    }

    void start()
    {
        master.loadSettings();
        master.executeCommandLine (words);
        master.startUp (true);
        master.reloadProject();
    }

    static Tarv::ApplicationSettings::Section& settings (const char* section)
    {
        return *Tarv::ApplicationSettings::getInstance()->getSection (section);
    }

    // Replaces all routes by one from the input Keys to `output`.
    static void setRoute (const char* output)
    {
        const MIDIRouter::Update update;
        auto* aliases = MIDIAliasManager::instance();
        MIDIRouter::instance()->removeAllRoutes();
        MIDIRouter::instance()->addRoute (aliases->findAlias ("Keys", MIDIAlias::input, true),
                                          aliases->findAlias (output, MIDIAlias::output, true));
    }

    static std::string routes()
    {
        std::string names;
        for (int i = 0; const auto* route = MIDIRouter::instance()->getRoute (i); ++i)
            if (! route->hasFlag (MIDIRoute::deleted))
                names += route->getTo()->getName().c_str();
        return names;
    }

    KsMaster& master;

private:
    Tarv::BStringList words;
    PseudoTerminal terminal; // COM33
    SerialPortManagerFactory serialPorts;
    MIDIRouteSetsAuto routeSets{ "MIDI.routesets" };
};

} // namespace Tr
