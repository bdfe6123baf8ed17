#include "foundation/BTimer.h"

#include "foundation/BTimerManager.h"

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
    if (auto* manager = record->manager.load())
        manager->stopAndWait (*record, true);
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

void BTimer::stopAndWait()
{
    if (auto* manager = record->manager.load())
        manager->stopAndWait (*record, false);
}

bool BTimer::isRunning() const
{
    return record->running;
}

} // namespace Tarv
