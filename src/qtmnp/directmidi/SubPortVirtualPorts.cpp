#include "qtmnp/directmidi/SubPortVirtualPorts.h"

#include "foundation/Alerts.h"
#include "foundation/CompareText.h"
#include "foundation/ErrorMessageCallback.h"
#include "foundation/Utf8.h"
#include "midi/ports/MidiManager.h"
#include "midi/ports/TypeCodes.h"
#include "midi/routing/AutomaticRoutes.h"
#include "midi/routing/MIDIAliasManager.h"
#include "midi/routing/MIDIRouter.h"
#include "midi/virtual/ZMIDIFactory.h"
#include "qtmnp/directmidi/AbstractSubPortMIDIFactory.h"
#include "qtmnp/session/QualifyName.h"

#include <algorithm>

namespace Tr
{

using Tarv::BString;

namespace
{

constexpr int longestName = 25;
constexpr int shortestHost = 6;

// Takes bytes away in front of the number that a text may end with.
BString shorten (const BString& text, int excess)
{
    const auto* bytes = text.c_str();
    int end = text.length();
    while (end > excess && (Tarv::isDigit (bytes[end - 1]) || bytes[end - 1] == ' '))
        --end;
    return Tarv::cutUtf8 (text, std::max (end - excess, 0)).trim() + text.substring (end);
}

// The names of the two sides of a virtual port; empty for a missing side.
struct Shape
{
    BString in, out;
};

bool exists (const Shape& shape)
{
    return ZMIDIFactory::instance()->findPort (shape.in, shape.out) != 0;
}

bool remove (const Shape& shape)
{
    auto* virtualPorts = ZMIDIFactory::instance();
    return virtualPorts->removePortByNumber (virtualPorts->findPort (shape.in, shape.out));
}

// Older versions put a blank behind the colon.
void removeOldName (const BString& name)
{
    const int colon = name.indexOf (":");
    if (colon < 0 || name.indexOf (": ") >= 0)
        return;
    const auto old = name.substring (0, colon) + ": " + name.substring (colon + 1);
    bool wasThere = false;
    for (const auto& shape : { Shape{ old, old }, Shape{ old, {} }, Shape{ {}, old } })
        wasThere |= exists (shape) && remove (shape);
    if (! wasThere)
        return;

    Tarv::Alert alert;
    alert.title = "Direct MIDI Port Renamed";
    alert.text = BString::format (
        "The virtual MIDI port '%s' has been renamed to '%s' (note the missing space after the colon).\n"
        "Please reconfigure your software using that port.",
        old.c_str(), name.c_str());
    Tarv::Alerts::getInstance()->post (alert);
}

} // namespace

BString makeVirtualPortName (const BString& name, const BString& host,
                             const std::function<BString (const BString&)>& adjust)
{
    auto shortName = name;
    auto shortHost = host.withoutSuffix (" - Net").trim();
    BString candidate;
    for (int i = 0; i < 3; ++i)
    {
        candidate = adjust (qualifyName (shortName, shortHost));
        const int excess = candidate.length() - longestName;
        if (excess <= 0)
            break;
        if (shortHost.length() <= shortestHost)
            shortName = shorten (shortName, excess);
        else
            shortHost =
                shorten (shortHost, excess < shortHost.length() ? excess : shortHost.length() - shortestHost);
    }
    return candidate;
}

// --- For the family -----------------------------------------------------------------------------------

void SubPortVirtualPorts::synchronise (QTMNP_SubPort& subPort)
{
    work.run (
        [this, held = subPort.shared_from_this()]
        {
            removeVirtualPortRoutes (*held);
            removeDirectRoutes (*held);
            if (updateVirtualPorts (*held))
                addVirtualPortRoutes (*held);
            addDirectRoutes (*held);
        });
}

void SubPortVirtualPorts::releaseRoutes (QTMNP_SubPort& subPort)
{
    work.run (
        [this, held = subPort.shared_from_this()]
        {
            removeVirtualPortRoutes (*held);
            removeDirectRoutes (*held);
        });
}

std::vector<MidiManagerDev*> SubPortVirtualPorts::findVirtualPorts (const BString& host) const
{
    std::vector<BString> names;
    {
        const std::lock_guard hold (lock);
        for (const auto& [id, port] : ports)
            if (port.info.host.equals (host, true) && ! port.name.isEmpty())
                names.push_back (port.name);
    }
    std::vector<MidiManagerDev*> entries;
    auto* manager = MidiManager::getExisting();
    if (manager == nullptr)
        return entries;
    for (const auto& name : names)
        for (const bool isInput : { true, false })
            if (auto* entry =
                    manager->getDevice (manager->findDeviceIndex (ZMIDIFactory::makePortName (isInput, name),
                                                                  isInput, TypeCode::ZMID),
                                        isInput))
                entries.push_back (entry);
    return entries;
}

std::vector<QTMNP_SubPort_Info> SubPortVirtualPorts::findHolders (const BString& name) const
{
    const std::lock_guard hold (lock);
    std::vector<QTMNP_SubPort_Info> holders;
    for (const auto& [id, port] : ports)
        if (port.name == name && ! name.isEmpty())
            holders.push_back (port.info);
    return holders;
}

// --- Names --------------------------------------------------------------------------------------------

// Names that were cut may be the same for several sub-ports. The first one has it, others get a number, and
// one without a virtual port doesn't touch that of another.
BString SubPortVirtualPorts::getBaseName (QTMNP_SubPort& subPort, bool isWanted)
{
    const auto id = subPort.identifierText();
    {
        const std::lock_guard hold (lock);
        if (const auto known = ports.find (id); known != ports.end() && ! known->second.name.isEmpty())
            return known->second.name;
    }
    const auto name = makeVirtualPortName (subPort.getName(), subPort.getHost(),
                                           [&] (const BString& proposal)
                                           { return factory.makePortName (subPort, proposal); });
    if (name.isEmpty())
        return {};

    const std::lock_guard hold (lock);
    const auto isTaken = [this] (const BString& wanted)
    {
        return std::any_of (ports.begin(), ports.end(),
                            [&] (const auto& other) { return other.second.name.equals (wanted, true); });
    };
    if (! isWanted)
        return isTaken (name) ? BString() : name;

    auto unique = name;
    for (int number = 2; isTaken (unique); ++number)
    {
        const auto suffix = BString::format (" %d", number);
        unique =
            Tarv::cutUtf8 (name, std::max (name.length(), longestName) - suffix.length()).trim() + suffix;
    }
    ports[id].info = subPort.getInfo();
    ports[id].name = unique;
    return unique;
}

void SubPortVirtualPorts::dropName (const QTMNP_SubPort& subPort)
{
    const std::lock_guard hold (lock);
    if (const auto known = ports.find (subPort.identifierText()); known != ports.end())
        known->second.name.clear();
}

// --- Virtual ports ------------------------------------------------------------------------------------

// False when the virtual port isn't as it should be.
bool SubPortVirtualPorts::updateVirtualPorts (QTMNP_SubPort& subPort)
{
    const auto now = subPort.getStatus();
    if (factory.virtualPortMode && now.phase == QTMNP_SubPort::Status::connecting)
        return false;
    const bool isWanted = factory.virtualPortMode && now.phase == QTMNP_SubPort::Status::connected;
    const auto name = getBaseName (subPort, isWanted);
    if (name.isEmpty())
        return false;

    const bool hasIn = (now.offered & QTMNP_SubPort_In) != 0, hasOut = (now.offered & QTMNP_SubPort_Out) != 0;
    const Shape wanted{ hasIn ? name : BString(), hasOut ? name : BString() };
    const Shape onlyIn{ name, {} }, onlyOut{ {}, name }, both{ name, name };
    if (! isWanted)
    {
        for (const auto& shape : { wanted, onlyIn, onlyOut, both })
            if (exists (shape))
            {
                if (! factory.mayCreateVirtualPorts (subPort, name))
                    return true;
                remove (shape);
                break;
            }
        dropName (subPort);
        return true;
    }

    const bool isWhole = hasIn && hasOut;
    const bool isTooMuch = ! isWhole && exists (both);
    if (! isTooMuch || factory.mayCreateVirtualPorts (subPort, name))
    {
        // Sides that are there already would be left as they are.
        if (isTooMuch)
            remove (both);
        for (const auto& shape : { onlyIn, onlyOut })
            if ((isWhole || shape.in != wanted.in) && exists (shape))
                remove (shape);
        if (! exists (wanted) && ! ZMIDIFactory::instance()->addPort (wanted.in, wanted.out, true))
            return false;
    }
    removeOldName (name);
    return true;
}

// --- Routes -------------------------------------------------------------------------------------------

MIDIAlias* SubPortVirtualPorts::getPortAlias (QTMNP_SubPort& subPort, bool isInput) const
{
    if (const auto* entry = factory.findPort (subPort, isInput))
        return MidiManager::instance()->getDeviceAlias (entry->index, isInput);

    // The port is not listed yet.
    auto* aliases = MIDIAliasManager::instance();
    const auto name = subPort.prefixedName (isInput);
    auto* alias = aliases->findAlias (name, isInput ? MIDIAlias::input : MIDIAlias::output, true);
    if (alias != nullptr)
        aliases->assignDevice (*alias, name);
    return alias;
}

bool SubPortVirtualPorts::addVirtualPortRoutes (QTMNP_SubPort& subPort)
{
    const auto now = subPort.getStatus();
    const auto* manager = MidiManager::getExisting();
    if (! factory.isStarted() || manager == nullptr || manager->isStopped() || ! factory.virtualPortMode
        || now.phase != QTMNP_SubPort::Status::connected)
        return false;

    const auto name = getBaseName (subPort, true);
    const auto findVirtual = [&] (bool isInput)
    {
        return MIDIAliasManager::instance()->findAlias (ZMIDIFactory::makePortName (isInput, name),
                                                        isInput ? MIDIAlias::input : MIDIAlias::output, true);
    };
    MIDIRoute *fromPeer = nullptr, *toPeer = nullptr;
    if ((now.open & QTMNP_SubPort_In) != 0)
        fromPeer = holdRoute (getPortAlias (subPort, true), findVirtual (false), &virtualPortBlocker);
    if ((now.open & QTMNP_SubPort_Out) != 0)
        toPeer = holdRoute (findVirtual (true), getPortAlias (subPort, false), &virtualPortBlocker);

    const std::lock_guard hold (lock);
    auto& port = ports[subPort.identifierText()];
    port.fromPeer = fromPeer;
    port.toPeer = toPeer;
    return (fromPeer != nullptr || (now.open & QTMNP_SubPort_In) == 0)
           && (toPeer != nullptr || (now.open & QTMNP_SubPort_Out) == 0);
}

// Routes are known by what was made here, so no alias has to be looked up or made for their end.
void SubPortVirtualPorts::removeVirtualPortRoutes (QTMNP_SubPort& subPort)
{
    const auto now = subPort.getStatus();
    if (MIDIRouter::getExisting() == nullptr
        || (factory.virtualPortMode && now.phase == QTMNP_SubPort::Status::connecting))
        return;

    MIDIRoute *fromPeer = nullptr, *toPeer = nullptr;
    {
        const std::lock_guard hold (lock);
        const auto known = ports.find (subPort.identifierText());
        if (known == ports.end())
            return;
        if (! factory.virtualPortMode || (now.open & QTMNP_SubPort_In) == 0)
            std::swap (fromPeer, known->second.fromPeer);
        if (! factory.virtualPortMode || (now.open & QTMNP_SubPort_Out) == 0)
            std::swap (toPeer, known->second.toPeer);
    }
    for (auto* route : { fromPeer, toPeer })
        if (route != nullptr)
            release (*route);
}

void SubPortVirtualPorts::release (MIDIRoute& route)
{
    const auto text = route.toString();
    const auto result = releaseRoute (route, &virtualPortBlocker);
    if (result == ReleasedRoute::kept)
        Tarv::logInfo ("SubPorts: changed to normal route: %s", route.toString().c_str());
    else if (result == ReleasedRoute::removed)
        Tarv::logInfo ("SubPorts: removing route: %s", text.c_str());
}

void SubPortVirtualPorts::addDirectRoutes (QTMNP_SubPort& subPort)
{
    const auto now = subPort.getStatus();
    const auto* manager = MidiManager::getExisting();
    if (! factory.isStarted() || manager == nullptr || manager->isStopped() || ! factory.directRouteMode
        || now.phase != QTMNP_SubPort::Status::connected)
        return;

    auto* input = (now.open & QTMNP_SubPort_In) != 0 ? getPortAlias (subPort, true) : nullptr;
    auto* output = (now.open & QTMNP_SubPort_Out) != 0 ? getPortAlias (subPort, false) : nullptr;
    std::vector<Direct> routes;
    {
        const MIDIRouter::Update update;
        auto* aliases = MIDIAliasManager::instance();
        for (int i = 0; auto* alias = aliases->getAlias (i); ++i)
        {
            auto* other = alias->isInput() ? output : input;
            if (other == nullptr || ! alias->isValid() || ! alias->hasFlag (MIDIAlias::directPort)
                || alias->getPort() == nullptr || alias->getFamilyCode() == TypeCode::SPDM)
                continue;
            auto* route = alias->isInput() ? holdRoute (alias, other, &directBlocker)
                                           : holdRoute (other, alias, &directBlocker);
            if (route != nullptr)
                routes.push_back ({ route, ! alias->isInput() });
        }
    }
    const std::lock_guard hold (lock);
    ports[subPort.identifierText()].directRoutes = std::move (routes);
}

void SubPortVirtualPorts::removeDirectRoutes (QTMNP_SubPort& subPort)
{
    const auto now = subPort.getStatus();
    if (MIDIRouter::getExisting() == nullptr
        || (factory.directRouteMode && now.phase == QTMNP_SubPort::Status::connecting))
        return;

    std::vector<Direct> leaving;
    {
        const std::lock_guard hold (lock);
        const auto known = ports.find (subPort.identifierText());
        if (known == ports.end())
            return;
        auto& routes = known->second.directRoutes;
        const auto staying = std::partition (routes.begin(), routes.end(),
                                             [&] (const Direct& direct)
                                             {
                                                 const auto needed =
                                                     direct.isFromPeer ? QTMNP_SubPort_In : QTMNP_SubPort_Out;
                                                 return factory.directRouteMode && (now.open & needed) != 0;
                                             });
        leaving.assign (staying, routes.end());
        routes.erase (staying, routes.end());
    }
    if (leaving.empty())
        return;
    const MIDIRouter::Update update;
    for (const auto& direct : leaving)
        releaseRoute (*direct.route, &directBlocker);
}

} // namespace Tr
