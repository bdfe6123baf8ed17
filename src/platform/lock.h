#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <utility>

// GUARDED_BY names the lock of a member that threads share. At each build, clang checks that the lock is held
// wherever the member is used. For other compilers these macros are empty:
//
//     int count GUARDED_BY (lock) = 0;     behind a member's name and before its value
//     void settle() REQUIRES (lock);       behind "const" and before "override": called with the lock held
//     void leave (Lock& hold) UNCHECKED;   releases a lock that it was handed, which clang can't follow
#ifdef __clang__
#define CHECKED_BY_CLANG(attribute) __attribute__ ((attribute))
#else
#define CHECKED_BY_CLANG(attribute)
#endif

#define GUARDED_BY(lock) CHECKED_BY_CLANG (guarded_by (lock))
#define REQUIRES(...) CHECKED_BY_CLANG (requires_capability (__VA_ARGS__))
#define ACQUIRES(...) CHECKED_BY_CLANG (acquire_capability (__VA_ARGS__))
#define RELEASES(...) CHECKED_BY_CLANG (release_capability (__VA_ARGS__))
#define UNCHECKED CHECKED_BY_CLANG (no_thread_safety_analysis)

class CHECKED_BY_CLANG (capability ("lock")) Mutex
{
public:
    void lock() ACQUIRES() { own.lock(); }

    void unlock() RELEASES() { own.unlock(); }

private:
    friend class Lock;
    std::mutex own;
};

// The thread that holds this lock may take it again.
class CHECKED_BY_CLANG (capability ("lock")) RecursiveMutex
{
public:
    bool tryLock() CHECKED_BY_CLANG (try_acquire_capability (true)) { return own.try_lock(); }

    void unlock() RELEASES() { own.unlock(); }

private:
    friend class Lock;
    std::recursive_mutex own;
};

// Holds a lock until the end of its scope. In between, it can release the lock and take it again.
class CHECKED_BY_CLANG (scoped_lockable) Lock
{
public:
    explicit Lock (Mutex& mutex) ACQUIRES (mutex) : plain (mutex.own) {}

    explicit Lock (RecursiveMutex& mutex) ACQUIRES (mutex) : recursive (mutex.own) {}

    ~Lock() RELEASES() {}

    void unlock() RELEASES() { recursive.mutex() ? recursive.unlock() : plain.unlock(); }

    void lock() ACQUIRES() { recursive.mutex() ? recursive.lock() : plain.lock(); }

private:
    friend class Condition;
    std::unique_lock<std::mutex> plain;
    std::unique_lock<std::recursive_mutex> recursive;
};

// Waits until another thread notifies it. The lock is released during the wait, and held while `isMet` is
// called.
class Condition
{
public:
    void notify_one() { own.notify_one(); }

    void notify_all() { own.notify_all(); }

    void wait (Lock& hold) { own.wait (hold.plain); }

    template <typename Predicate>
    void wait (Lock& hold, Predicate isMet)
    {
        own.wait (hold.plain, std::move (isMet));
    }

    // Returns false if the time is over and the condition isn't met.
    template <typename Rep, typename Period, typename Predicate>
    bool wait_for (Lock& hold, std::chrono::duration<Rep, Period> longest, Predicate isMet)
    {
        return own.wait_for (hold.plain, longest, std::move (isMet));
    }

private:
    std::condition_variable own;
};
