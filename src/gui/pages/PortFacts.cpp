#include "gui/pages/PortFacts.h"

#include "midi/routing/MidiLock.h"
#include "netmidi/ports/PeerPortKeeper.h"

#include <set>
#include <unordered_map>

using Ports = std::set<const Tr::MIDIAlias*>;

// Returns the ports of all network devices that are connected or expected back. With `create`, also those
// that have no alias yet.
static Ports findExpectedPorts (bool create)
{
    auto& aliases = *Tr::MIDIAliasManager::instance();
    Ports found;
    const Tr::MIDIAliasManager::Update update; // Otherwise all ports would be checked after each new alias.
    for (const auto& [input, output] : Tr::PeerPortKeeper::listDevicePorts())
        found.insert ({ aliases.findAlias (input, Tr::MIDIAlias::input, create),
                        aliases.findAlias (output, Tr::MIDIAlias::output, create) });
    found.erase (nullptr);
    return found;
}

static PortFacts factsOf (Tr::MIDIAlias* alias, const Ports& expected)
{
    PortFacts facts;
    if (alias == nullptr)
        return facts;

    auto& manager = *Tr::MidiManager::instance();
    facts.alias = alias;
    facts.direction = alias->getDirection();
    facts.name = alias->getName();
    facts.device = alias->getDevice();
    facts.flags = alias->getFlags();
    facts.familyCode = alias->getFamilyCode();
    facts.activeRequesters = alias->countRequesters();
    facts.passiveRequesters = alias->countPassiveRequesters();
    facts.state = manager.getAliasPortState (alias);
    const auto* port = manager.findDeviceForAlias (alias, false);
    facts.isKnown = port != nullptr;
    facts.isPresent = port != nullptr && ! port->getState()->isUnplugged();
    facts.isExpected = expected.contains (alias);
    facts.isDeviceExpected =
        expected.contains (Tr::MIDIAliasManager::instance()->findAlias (facts.device, facts.direction));
    if (facts.state >= Tr::MidiManager::closedRequested && ! facts.isPresent)
        facts.state =
            facts.activeRequesters > 0 ? Tr::MidiManager::missingRequested : Tr::MidiManager::missing;
    return facts;
}

// refreshIfNeeded() asks new families for their ports. It is called before the lock is taken, because no lock
// may be held during this call.
std::vector<PortFacts> collectPorts (bool addExpected)
{
    Tr::MidiManager::instance()->refreshIfNeeded();
    const auto expected = findExpectedPorts (addExpected);
    const Tr::MidiLock hold;
    auto& aliases = *Tr::MIDIAliasManager::instance();
    std::vector<PortFacts> all;
    for (int i = 0; auto* alias = aliases.getAlias (i); ++i)
        all.push_back (factsOf (alias, expected));
    return all;
}

std::vector<RouteFacts> collectRoutes()
{
    Tr::MidiManager::instance()->refreshIfNeeded();
    const auto expected = findExpectedPorts (false);
    const Tr::MidiLock hold;
    auto& router = *Tr::MIDIRouter::instance();
    std::unordered_map<Tr::MIDIAlias*, PortFacts> known; // because many routes share their ends
    const auto lookUp = [&] (Tr::MIDIAlias* alias)
    {
        const auto [place, isNew] = known.try_emplace (alias);
        if (isNew)
            place->second = factsOf (alias, expected);
        return place->second;
    };
    std::vector<RouteFacts> all;
    for (int i = 0; auto* route = router.getRoute (i); ++i)
        if (! route->hasFlag (Tr::MIDIRoute::deleted)) // the router keeps deleted routes forever
            all.push_back ({ route, route->getFlags(), route->countBlockers() > 0, lookUp (route->getFrom()),
                             lookUp (route->getTo()) });
    return all;
}
