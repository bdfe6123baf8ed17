#pragma once

#include <mutex>

namespace Tarv
{

// A lock that its thread may take again; it gives it back as often. Works with std::lock_guard too.
class BCriticalSection
{
public:
    void lock() { mutex.lock(); }

    void unlock() { mutex.unlock(); }

    bool try_lock() { return mutex.try_lock(); }

private:
    std::recursive_mutex mutex;
};

// Holds a critical section until the end of a block, or up to an earlier unlock(). Null locks nothing.
class BAutoLock
{
public:
    explicit BAutoLock (BCriticalSection& sectionToLock) : BAutoLock (&sectionToLock) {}

    explicit BAutoLock (BCriticalSection* sectionToLock) : section (sectionToLock) { lock(); }

    ~BAutoLock() { unlock(); }

    BAutoLock (const BAutoLock&) = delete;
    BAutoLock& operator= (const BAutoLock&) = delete;

    void lock()
    {
        if (section != nullptr && ! locked)
        {
            section->lock();
            locked = true;
        }
    }

    void unlock()
    {
        if (locked)
        {
            locked = false;
            section->unlock();
        }
    }

private:
    BCriticalSection* const section;
    bool locked = false;
};

} // namespace Tarv
