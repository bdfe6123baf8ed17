#include "foundation/AutoDelete.h"

#include "platform/lock.h"

#include <algorithm>
#include <atomic>
#include <vector>

namespace Tarv
{

namespace
{
struct Registry
{
    Mutex lock; // not held while an object is deleted
    std::vector<AutoDelete*> objects GUARDED_BY (lock);
    bool deleting GUARDED_BY (lock) = false;
};

// Never destroyed, because objects may be deleted after the static objects have been destroyed.
Registry& registry()
{
    static auto& theRegistry = *new Registry;
    return theRegistry;
}

std::atomic<bool> shutdown{ false };
} // namespace

AutoDelete::~AutoDelete()
{
    auto& all = registry();
    const Lock hold (all.lock);
    std::erase (all.objects, this);
}

void AutoDelete::registerInstance (AutoDelete* object)
{
    auto& all = registry();
    const Lock hold (all.lock);
    if (! all.deleting && std::find (all.objects.begin(), all.objects.end(), object) == all.objects.end())
        all.objects.push_back (object);
}

void AutoDelete::deleteBeforeOthers (AutoDelete* object)
{
    auto& all = registry();
    const Lock hold (all.lock);
    if (const auto place = std::find (all.objects.begin(), all.objects.end(), object);
        place != all.objects.end())
        std::rotate (place, place + 1, all.objects.end());
}

void AutoDelete::deleteAll()
{
    shutdown.store (true);

    auto& all = registry();
    Lock hold (all.lock);
    if (all.deleting)
        return;

    all.deleting = true;
    while (! all.objects.empty())
    {
        auto* newest = all.objects.back();
        all.objects.pop_back();
        hold.unlock();
        delete newest;
        hold.lock();
    }
    all.deleting = false;
}

bool AutoDelete::shutdownStarted()
{
    return shutdown.load();
}

} // namespace Tarv
