#include "midi/routing/MIDIRouter.h"

#include "foundation/Singleton.h"
#include "midi/routing/MidiLock.h"

#include <algorithm>
#include <utility>

namespace Tr
{

namespace
{
constinit Tarv::Singleton<MIDIRouter> theRouter{ "MIDIRouter" };
}

MIDIRouter* MIDIRouter::instance()
{
    if (auto* existing = getExisting())
        return existing;

    // The alias manager is created before the router, so that it is deleted after the router.
    auto* aliases = MIDIAliasManager::instance();
    auto* router = theRouter.get();
    aliases->addListener (router);
    return router;
}

MIDIRouter* MIDIRouter::getExisting()
{
    return theRouter.getExisting();
}

MIDIRouter::MIDIRouter() = default;

MIDIRouter::~MIDIRouter()
{
    theRouter.deleted (this);
    auto* aliases = MIDIAliasManager::getExisting();
    if (aliases == nullptr)
        return;

    aliases->removeListener (this);
    aliases->beginUpdate(); // every route withdraws from its aliases
    routes.clear();
    aliases->endUpdate();
}

// --- Reports of changes -------------------------------------------------------------------------------

void MIDIRouter::beginUpdate()
{
    const MidiLock hold;
    ++updateDepth;
}

void MIDIRouter::endUpdate()
{
    const MidiLock hold;
    --updateDepth;
    settle();
}

void MIDIRouter::routeChanged (bool recheckFeedback)
{
    const MidiLock hold;
    changed = true;
    feedbackDirty |= recheckFeedback;
    settle();
}

// Marks loops before any listener sees the routes.
void MIDIRouter::settle()
{
    if (updateDepth > 0)
        return;
    if (std::exchange (feedbackDirty, false))
        changed |= markAllFeedback();
    if (changed)
        MidiLock::afterwards ([this] { deliver(); });
}

void MIDIRouter::deliver()
{
    {
        const MidiLock hold;
        if (updateDepth > 0 || ! std::exchange (changed, false))
            return;
    }
    listeners.callNewestFirst ([] (Listener& listener) { listener.routesChanged(); });
}

void MIDIRouter::addListener (Listener* listener)
{
    listeners.add (listener);
}

void MIDIRouter::removeListener (Listener* listener)
{
    listeners.remove (listener);
}

// --- Finding ------------------------------------------------------------------------------------------

int MIDIRouter::count() const
{
    const MidiLock hold;
    return static_cast<int> (routes.size());
}

MIDIRoute* MIDIRouter::getRoute (int index) const
{
    const MidiLock hold;
    return index >= 0 && index < count() ? routes[static_cast<size_t> (index)].get() : nullptr;
}

int MIDIRouter::countActiveRoutes() const
{
    const MidiLock hold;
    return static_cast<int> (std::count_if (routes.begin(), routes.end(),
                                            [] (const auto& route)
                                            {
                                                return route->getFrom() != nullptr
                                                       && route->getTo() != nullptr
                                                       && ! route->hasFlag (MIDIRoute::deleted);
                                            }));
}

int MIDIRouter::findRoute (const MIDIRoute& route) const
{
    const auto isUsable = [] (const MIDIRoute& r)
    { return r.getFrom() != nullptr && r.getTo() != nullptr && ! r.hasFlag (MIDIRoute::deleted); };

    const MidiLock hold;
    const auto found = std::find_if (routes.begin(), routes.end(),
                                     [&] (const auto& other)
                                     {
                                         return isUsable (route) && isUsable (*other)
                                                    ? other->getFrom()->equals (*route.getFrom())
                                                          && other->getTo()->equals (*route.getTo())
                                                    : other->getIndex() == route.getIndex();
                                     });
    return found == routes.end() ? -1 : (*found)->getIndex();
}

MIDIRoute* MIDIRouter::findJoined (const MIDIAlias* from, const MIDIAlias* to, bool isDeleted) const
{
    const auto found = std::find_if (routes.begin(), routes.end(),
                                     [&] (const auto& route)
                                     {
                                         return route->getFrom() == from && route->getTo() == to
                                                && route->hasFlag (MIDIRoute::deleted) == isDeleted;
                                     });
    return found == routes.end() ? nullptr : found->get();
}

// --- Changing -----------------------------------------------------------------------------------------

int MIDIRouter::add (std::unique_ptr<MIDIRoute> route, bool mergeFlags)
{
    const auto isValid = [] (const MIDIAlias* alias) { return alias != nullptr && alias->isValid(); };
    if (route == nullptr || ! isValid (route->getFrom()) || ! isValid (route->getTo())
        || route->hasFlag (MIDIRoute::deleted))
        return -1;

    const MidiLock hold;
    const Update update;
    if (auto* existing = getRoute (findRoute (*route)))
    {
        constexpr auto merged = MIDIRoute::hidden | MIDIRoute::disabled;
        if (mergeFlags)
            existing->setFlags ((existing->getFlags() & ~merged) | (route->getFlags() & merged));
        return existing->getIndex();
    }

    auto* accepted = findJoined (route->getFrom(), route->getTo(), true);
    const bool isRecycled = accepted != nullptr;
    if (isRecycled)
        accepted->flags = route->getFlags();
    else
    {
        accepted = route.get();
        accepted->index = count();
        routes.push_back (std::move (route));
        loops.add (*accepted);
    }

    accepted->flags |= MIDIRoute::added;
    const bool isLoop = markFeedback (*accepted);
    accepted->log ("added", isRecycled ? " (recycled)" : "");
    if (isLoop)
        accepted->log ("feedback:");
    accepted->updateAliasRequests();
    routeChanged (true);
    return accepted->getIndex();
}

int MIDIRouter::addRoute (MIDIAlias* from, MIDIAlias* to)
{
    return add (std::make_unique<MIDIRoute> (from, to), false);
}

int MIDIRouter::changeRoute (MIDIRoute* route, MIDIAlias* from, MIDIAlias* to)
{
    const MidiLock hold;
    if (route == nullptr || route->hasFlag (MIDIRoute::deleted))
        return addRoute (from, to);

    const Update update;
    if (route->getFrom() == from && route->getTo() == to)
        return route->getIndex();

    if (from != nullptr && to != nullptr)
        if (const auto* other = findJoined (from, to, false))
        {
            route->remove();
            return other->getIndex();
        }

    route->setAliases (from, to);
    readPorts();
    routeChanged (true);
    return route->getIndex();
}

void MIDIRouter::removeAllRoutes()
{
    const MidiLock hold;
    const Update update;
    const MIDIAliasManager::Update aliasUpdate;
    for (const auto& route : routes)
        route->remove();
}

void MIDIRouter::aliasesChanged()
{
    const MidiLock hold;
    const Update update;
    const MIDIAliasManager::Update aliasUpdate;
    for (const auto& route : routes)
        if (route->getFrom() != nullptr && route->getTo() != nullptr
            && ! (route->getFrom()->isValid() && route->getTo()->isValid()))
            route->remove();
    followPorts();
}

// --- Loops --------------------------------------------------------------------------------------------

void MIDIRouter::restOverloadedRoutes()
{
    const MidiLock hold;
    const Update update;
    for (const auto& route : routes)
        route->rest();
}

void MIDIRouter::followPorts()
{
    const MidiLock hold;
    if (! loops.isCurrent())
    {
        readPorts();
        feedbackDirty = true;
    }
    if (feedbackDirty)
        detectFeedback();
}

void MIDIRouter::readPorts()
{
    loops.clear();
    for (const auto& route : routes)
        loops.add (*route);
}

bool MIDIRouter::isRouted (MIDIAlias* a, MIDIAlias* b) const
{
    const MidiLock hold;
    return a != nullptr && b != nullptr && loops.isRouted (*a, *b);
}

bool MIDIRouter::detectFeedback()
{
    const MidiLock hold;
    feedbackDirty = false;
    const bool isAnyChanged = markAllFeedback();
    if (isAnyChanged)
        routeChanged (false);
    return isAnyChanged;
}

bool MIDIRouter::markFeedback (MIDIRoute& route)
{
    const bool closesLoop = loops.closesLoop (route);
    if (closesLoop)
        route.flags |= MIDIRoute::feedback;
    else
        route.flags &= ~MIDIRoute::feedback;
    return closesLoop;
}

// Marks the first route of each loop. The search for further loops ignores marked routes, because they carry
// nothing. Routes that had the mark before are checked last, so that they keep it if one route of their loop
// must have it.
bool MIDIRouter::markAllFeedback()
{
    std::vector<MIDIRoute*> marked;
    bool isAnyChanged = false;
    for (const auto& route : routes)
    {
        if (route->hasFlag (MIDIRoute::feedback))
            marked.push_back (route.get());
        else if (! route->hasFlag (MIDIRoute::deleted) && markFeedback (*route))
        {
            route->log ("feedback:");
            isAnyChanged = true;
        }
    }

    for (auto* route : marked)
        if (! markFeedback (*route))
        {
            route->log ("no feedback anymore:");
            isAnyChanged = true;
        }
    return isAnyChanged;
}

} // namespace Tr
