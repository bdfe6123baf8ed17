#include "foundation/BTimer.h"

#include "foundation/BTimerManager.h"
#include "foundation/ErrorMessageCallback.h"

namespace Tarv
{

BTimer::BTimer (Listener* timerListener, int timerInterval, bool isRepeating, const BString& timerName,
                bool deletesItself) :
    BTimer (BString(), timerListener, timerInterval, isRepeating, timerName)
{
    autoDelete = deletesItself;
}

BTimer::BTimer (const BString& nameOfManager, Listener* timerListener, int timerInterval, bool isRepeating,
                const BString& timerName) :
    listener (timerListener),
    interval (timerInterval),
    repeat (isRepeating),
    autoDelete (false),
    name (timerName),
    managerName (nameOfManager),
    record (std::make_shared<TimerRecord> (this))
{
}

BTimer::~BTimer()
{
    if (auto* manager = record->manager.load(); manager != nullptr && ! manager->stopAndWait (*record, true))
        debugPrintf (2, "BTimer '%s': time out trying to stop.", name.c_str());
}

void BTimer::start()
{
    auto* manager = record->manager.load();
    if (manager == nullptr)
    {
        manager = BTimerManager::getForStart (managerName);
        record->manager = manager;
    }
    if (manager != nullptr)
        manager->start (record);
}

void BTimer::stop()
{
    if (auto* manager = record->manager.load())
        manager->stop (*record);
}

bool BTimer::stopAndWait()
{
    auto* manager = record->manager.load();
    const bool ended = manager == nullptr || manager->stopAndWait (*record, false);
    if (! ended)
        debugPrintf (2, "BTimer '%s': time out trying to stop.", name.c_str());
    return ended;
}

bool BTimer::isRunning() const
{
    return record->running;
}

} // namespace Tarv
