#include "midi/virtual/UserPorts.h"

#include "foundation/ApplicationSettings.h"
#include "midi/master/KsMasterBase.h"
#include "midi/virtual/ZMIDIFactory.h"

namespace Tr
{

using Tarv::BString;

static Tarv::ApplicationSettings::Section* section()
{
    return Tarv::ApplicationSettings::getInstance()->getSection ("MIDI.virtual");
}

// Until the program has started, ports are neither created nor removed one by one, because beforeStartup
// creates them all.
static bool isStarted()
{
    return KsMasterBase::phase() >= KsMasterBase::running;
}

Tarv::BStringList UserPorts::read()
{
    Tarv::BStringList names;
    section()->getStringList ("UserPorts", names);
    return names;
}

void UserPorts::write (const Tarv::BStringList& names)
{
    section()->setStringList ("UserPorts", names);
}

void UserPorts::add (const BString& name)
{
    auto names = read();
    if (names.list.addUnique (name))
        write (names);
    if (isStarted())
        ZMIDIFactory::instance()->addPortPair (name, true);
}

void UserPorts::remove (const BString& name)
{
    auto names = read();
    if (names.list.remove (name))
        write (names);
    if (isStarted())
        ZMIDIFactory::instance()->removePortByName (name);
}

void UserPorts::update (const Tarv::BStringList& namesBefore)
{
    if (! isStarted())
        return;
    const auto names = read();
    for (const auto& name : namesBefore.list)
        if (! names.list.contains (name))
            ZMIDIFactory::instance()->removePortByName (name);
    // Before new ports are created, because a port keeps the number that it is created with.
    ZMIDIFactory::instance()->loadSystemNumbers (*Tarv::ApplicationSettings::getInstance());
    for (const auto& name : names.list)
        ZMIDIFactory::instance()->addPortPair (name, true);
}

// These are the numbers of all virtual ports, not only of the user's.
void UserPorts::settingsLoading (Tarv::ApplicationSettings& settings)
{
    ZMIDIFactory::instance()->loadSystemNumbers (settings);
}

void UserPorts::onSaveSettings (Tarv::ApplicationSettings& settings)
{
    ZMIDIFactory::instance()->saveSystemNumbers (settings);
}

void UserPorts::beforeStartup()
{
    for (const auto& name : read().list)
        ZMIDIFactory::instance()->addPortPair (name, false);
}

} // namespace Tr
