#include "midi/routing/MIDIRoute.h"

#include "foundation/Alerts.h"
#include "foundation/ErrorMessageCallback.h"
#include "midi/routing/MIDIAliasManager.h"
#include "midi/routing/MIDIRouter.h"
#include "midi/routing/MidiLock.h"

#include <algorithm>

namespace Tr
{

using Tarv::BString;

MIDIRoute::Blocker::~Blocker()
{
    auto* router = MIDIRouter::getExisting();
    if (router == nullptr)
        return;

    const MidiLock hold;
    router->beginUpdate();
    for (int i = 0; auto* route = router->getRoute (i); ++i)
        route->removeBlocker (this);
    router->endUpdate();
}

MIDIRoute::MIDIRoute (MIDIAlias* source, MIDIAlias* destination) : from (source), to (destination) {}

MIDIRoute::~MIDIRoute() = default;

// --- Flags --------------------------------------------------------------------------------------------

void MIDIRoute::setFlags (uint32_t word)
{
    const MidiLock hold;
    if (((getFlags() ^ word) & (disabled | deleted)) != 0)
    {
        word &= ~resting;
        wakeUp();
    }
    const auto difference = flags.exchange (word) ^ word;
    if (difference == 0)
        return;

    if ((difference & disabled) != 0)
        log (hasFlag (disabled) ? "disabled:" : "enabled:");
    else if ((difference & deleted) != 0)
        log (hasFlag (deleted) ? "now deleted:" : "now not deleted:");

    const bool changesUse = (difference & (disabled | deleted | added)) != 0;
    if (changesUse)
        updateAliasRequests();
    if (auto* router = MIDIRouter::getExisting())
        router->routeChanged (changesUse);
}

void MIDIRoute::setFlag (uint32_t bits, bool on)
{
    const MidiLock hold;
    setFlags (on ? getFlags() | bits : getFlags() & ~bits);
}

// Call this before you remove the flag `resting`.
void MIDIRoute::wakeUp()
{
    returnLoad.reset();
    if (hasFlag (resting))
        MidiLock::afterwards (
            [id = getAlertId()]
            {
                if (auto* alerts = Tarv::Alerts::getExisting())
                    alerts->remove (id);
            });
}

// Stops the route. The user is told which one it is, because it rests until it is switched off and on.
void MIDIRoute::rest()
{
    const MidiLock hold;
    if (! returnLoad.isTooMuch() || ! isEligible())
        return;
    Tarv::Alert alert (getAlertId());
    alert.title = "MIDI Feedback";
    alert.text =
        BString::format ("\"%s\" sends back what it gets from here, thousands of messages a second. The "
                         "route to \"%s\" rests until you switch it off and on.",
                         getFrom()->getName().c_str(), getTo()->getName().c_str());
    alert.addButton ("show.505", "Show Routes", Tarv::Alert::None);
    alert.excludedViews.list.add ("505");
    MidiLock::afterwards ([alert] { Tarv::Alerts::getInstance()->post (alert); });
    setFlag (resting, true);
    log ("feedback from the peer:");
}

BString MIDIRoute::getAlertId() const
{
    return feedbackAlert + BString::fromInt (getIndex());
}

bool MIDIRoute::remove()
{
    const MidiLock hold;
    if (hasFlag (deleted) || ! blockers.empty())
        return false;

    log ("remove:");
    wakeUp();
    flags = deleted;
    updateAliasRequests();
    if (auto* router = MIDIRouter::getExisting())
        router->routeChanged (true);
    return true;
}

// --- Aliases ------------------------------------------------------------------------------------------

void MIDIRoute::setAliases (MIDIAlias* newFrom, MIDIAlias* newTo)
{
    // Ports close only when the lock is released, so a port that stays in use stays open.
    const MidiLock hold;
    for (auto* alias : { from.exchange (newFrom), to.exchange (newTo) })
        if (alias != nullptr)
        {
            alias->removeRequester (this);
            alias->removePassiveRequester (this);
        }
    updateAliasRequests();
}

void MIDIRoute::updateAliasRequests()
{
    const MidiLock hold;
    const bool isAdded = hasFlag (added);
    const bool isActive =
        getFrom() != nullptr && getTo() != nullptr && isAdded && ! hasFlag (disabled | deleted);

    for (auto* alias : { getFrom(), getTo() })
        if (alias != nullptr)
        {
            if (isActive)
                alias->addRequester (this);
            else
                alias->removeRequester (this);
            if (isAdded && ! isActive)
                alias->addPassiveRequester (this);
            else
                alias->removePassiveRequester (this);
        }
}

// --- Blockers -----------------------------------------------------------------------------------------

bool MIDIRoute::addBlocker (Blocker* blocker)
{
    const MidiLock hold;
    if (blocker == nullptr || std::find (blockers.begin(), blockers.end(), blocker) != blockers.end())
        return false;

    blockers.push_back (blocker);
    if (auto* router = MIDIRouter::getExisting(); router != nullptr && blockers.size() == 1)
        router->routeChanged (false);
    return true;
}

bool MIDIRoute::removeBlocker (Blocker* blocker)
{
    const MidiLock hold;
    if (std::erase (blockers, blocker) == 0)
        return false;

    if (auto* router = MIDIRouter::getExisting(); router != nullptr && blockers.empty())
        router->routeChanged (false);
    return true;
}

int MIDIRoute::countBlockers() const
{
    const MidiLock hold;
    return static_cast<int> (blockers.size());
}

// --- Texts --------------------------------------------------------------------------------------------

static BString describeEnd (const MIDIAlias* alias)
{
    if (alias == nullptr)
        return "(null)";
    const auto* type = alias->isInput() ? "IN" : alias->isValid() ? "OUT" : "INVALID";
    return BString::format ("%s '%s'", type, alias->getName().c_str());
}

BString MIDIRoute::toString (bool verbose) const
{
    const auto place = getIndex() < 0 ? BString ("(pending)") : "#" + BString::fromInt (getIndex());
    auto text = "Route " + place + ": " + describeEnd (getFrom()) + " -> " + describeEnd (getTo());

    const auto add = [&] (bool holds, const char* word)
    {
        if (holds)
            text += word;
    };
    add (hasFlag (deleted), " deleted");
    add (hasFlag (disabled), " disabled");
    add (hasFlag (feedback), " FEEDBACK");
    add (hasFlag (resting), " resting");
    add (hasFlag (hidden), " hidden");
    if (! verbose)
        return text;

    const auto blockerCount = countBlockers();
    add (blockerCount > 0, " undeletable");
    add (hasFlag (nonPersistent), " non-persistent");
    add (hasFlag (nonPersistentUnlessDisabled), " non-persistent-unless-disabled");
    return text + " " + BString::fromInt (blockerCount) + " blockers";
}

void MIDIRoute::log (const char* event, const char* suffix) const
{
    auto text = BString ("MIDIRouter: ") + event + " " + toString (true) + suffix;
    // The routes of a peer's port come and go with the peer. In the log, they would hide the user's own
    // changes.
    const bool isOfPeer = hasFlag (nonPersistentUnlessDisabled) && ! hasFlag (disabled);
    MidiLock::afterwards ([=, text = std::move (text)]
                          { isOfPeer ? Tarv::logDebug (text) : Tarv::logInfo (text); });
}

} // namespace Tr
