#include "midi/routing/MidiLock.h"

#include "platform/lock.h"

#include <utility>
#include <vector>

namespace Tr
{

namespace
{

thread_local int levels = 0;
thread_local std::vector<std::function<void()>> noted;

} // namespace

constinit Mutex MidiLock::shared;

MidiLock::MidiLock()
{
    if (levels == 0)
        shared.lock();
    ++levels;
}

MidiLock::~MidiLock()
{
    if (--levels > 0)
        return;

    // The work may take the lock again and add more work. That is then done before the rest of this list.
    const auto work = std::exchange (noted, {});
    shared.unlock();
    for (const auto& one : work)
        one();
}

bool MidiLock::isHeldByThisThread()
{
    return levels > 0;
}

void MidiLock::afterwards (std::function<void()> work)
{
    if (isHeldByThisThread())
        noted.push_back (std::move (work));
    else
        work();
}

} // namespace Tr
