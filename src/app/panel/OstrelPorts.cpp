#include "app/panel/OstrelPorts.h"

#include "midi/routing/MIDIAliasManager.h"
#include "midi/routing/MIDIRouter.h"
#include "midi/virtual/UserPorts.h"
#include "midi/virtual/ZMIDIFactory.h"

using Tarv::BString;
using Tr::MIDIAlias;
using Tr::MIDIAliasManager;
using Tr::MIDIRoute;
using Tr::MIDIRouter;

// Other devices play to these ports and receive the same MIDI from them.
static constexpr const char* portNames[] = { "DELM-A-IN",  "DELM-A-OUT",  "DELM-B-IN",  "DELM-B-OUT",
                                             "DELM-C-IN",  "DELM-C-OUT",  "DELM-D-IN",  "DELM-D-OUT",
                                             "DELM-E-IN",  "DELM-E-OUT",  "DELM-F-IN",  "DELM-F-OUT",
                                             "DELM-G-IN",  "DELM-G-OUT",  "VORSA-1-IN", "VORSA-1-OUT",
                                             "VORSA-2-IN", "VORSA-2-OUT", "PELLIK-IN",  "PELLIK-OUT" };

static MIDIAlias* findAlias (const char* port, bool isInput, bool create)
{
    return MIDIAliasManager::instance()->findAlias (Tr::ZMIDIFactory::makePortName (isInput, port),
                                                    isInput ? MIDIAlias::input : MIDIAlias::output, create);
}

static MIDIRoute* findRoute (const char* port)
{
    const auto* from = findAlias (port, true, false);
    const auto* to = findAlias (port, false, false);
    if (from == nullptr || to == nullptr)
        return nullptr;
    for (int i = 0; auto* route = MIDIRouter::instance()->getRoute (i); ++i)
        if (route->getFrom() == from && route->getTo() == to && ! route->hasFlag (MIDIRoute::deleted))
            return route;
    return nullptr;
}

void updateOstrelPorts (BString& status, bool createWhenMissing)
{
    const MIDIAliasManager::Update aliases;
    const MIDIRouter::Update routes;
    if (findRoute (portNames[0]) != nullptr)
    {
        status += " Deactivated Ostrel ports.";
        for (const auto* port : portNames)
            if (auto* route = findRoute (port))
                route->remove();
    }
    else if (createWhenMissing)
    {
        status += " Activated Ostrel ports.";
        for (const auto* port : portNames)
        {
            Tr::UserPorts::add (port);
            MIDIRouter::instance()->addRoute (findAlias (port, true, true), findAlias (port, false, true));
        }
    }
}
