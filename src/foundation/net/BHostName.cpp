#include "foundation/net/BHostName.h"

#include "foundation/Clock.h"
#include "foundation/Singleton.h"
#include "foundation/net/BNetAddress.h"
#include "foundation/net/HostNameCache.h"
#include "platform/lock.h"

namespace Tarv
{

static constinit Singleton<BHostName> theHostName{ "BHostName" };

namespace
{

Mutex cacheLock;
// Never destroyed, because a timer may read it at the very end.
auto& cache GUARDED_BY (cacheLock) = *new HostNameCache;

} // namespace

BString readSystemHostName()
{
    char text[1024];
    if (! initNetwork() || gethostname (text, sizeof text) != 0)
        return {};
    text[sizeof text - 1] = 0;

    int start = 0;
    const auto name = BString (text).nextToken (&start, '.').trim();
    return name == "localhost" || name.indexOf ("(") >= 0 || name.indexOf (")") >= 0 ? BString() : name;
}

BString getLocalHostName (bool force)
{
    BString name;
    bool changed = false, undecided = false;
    {
        const Lock hold (cacheLock);
        const auto now = Clock::now();
        if (cache.mustRead (force, now))
            changed = cache.update (readSystemHostName(), now);
        undecided = cache.isUndecided();
        name = cache.getName();
    }
    if (auto* hostName = BHostName::getExisting())
        hostName->nameWasRead (changed, undecided);
    return name;
}

BHostName* BHostName::getInstance()
{
    return theHostName.get();
}

BHostName* BHostName::getExisting()
{
    return theHostName.getExisting();
}

BHostName::BHostName() :
    fireListeners (this, 50, false, "BHostName.FireListeners"),
    lookAgain (this, 1000, true, "BHostName.LookAgain")
{
}

BHostName::~BHostName()
{
    theHostName.deleted (this);
    lookAgain.stopAndWait();
    fireListeners.stopAndWait();
}

void BHostName::addListener (Listener* listener)
{
    listeners.add (listener);

    getLocalHostName(); // starts the timer
}

void BHostName::removeListener (Listener* listener)
{
    listeners.remove (listener);
}

void BHostName::nameWasRead (bool changed, bool undecided)
{
    if (listeners.isEmpty())
        return lookAgain.stop();
    if (changed)
        fireListeners.start();
    const int interval = undecided ? 1000 : 8000;
    if (lookAgain.interval.exchange (interval) != interval || ! lookAgain.isRunning())
        lookAgain.start();
}

void BHostName::onTimer (BTimer* timer)
{
    const auto name = getLocalHostName (timer == &lookAgain);
    if (timer == &fireListeners)
        listeners.callNewestFirst ([&] (Listener& listener) { listener.hostNameChanged (name); });
}

} // namespace Tarv
