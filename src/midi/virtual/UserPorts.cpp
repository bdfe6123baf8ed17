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

// At the start all are made together.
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

// Those that are there stay.
static void addAll()
{
    for (const auto& name : UserPorts::read().list)
        ZMIDIFactory::instance()->addPortPair (name, false);
}

void UserPorts::beforeStartup()
{
    addAll();
}

void UserPorts::settingsParsed()
{
    if (isStarted())
        addAll();
}

} // namespace Tr
