#include "midi/virtual/UserPorts.h"

#include "foundation/ApplicationSettings.h"
#include "midi/virtual/ZMIDIFactory.h"

namespace Tr
{

static Tarv::ApplicationSettings::Section* section()
{
    return Tarv::ApplicationSettings::getInstance()->getSection ("MIDI.virtual");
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

void UserPorts::beforeStartup()
{
    for (const auto& name : read().list)
        ZMIDIFactory::instance()->addPortPair (name, false);
}

} // namespace Tr
