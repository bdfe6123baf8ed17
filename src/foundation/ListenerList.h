#pragma once

#include "foundation/Published.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <type_traits>
#include <utility>
#include <vector>

namespace Tarv
{

// What a ListenerList keeps of one listener, whatever its type. A call marks it as busy, so that the
// removal can wait for calls that run on other threads.
class ListenerRecord
{
public:
    explicit ListenerRecord (void* listenerToKeep, int order = 0) :
        listener (listenerToKeep),
        priority (order)
    {
    }

    // Alive while its thread may be inside the listener.
    class Call
    {
    public:
        explicit Call (ListenerRecord& called) : record (called), outer (innermost)
        {
            innermost = this;
            record.running.fetch_add (1);
        }

        ~Call()
        {
            innermost = outer;
            record.running.fetch_sub (1);
            if (record.removed.load())
            {
                const std::lock_guard hold (record.lock);
                record.callEnded.notify_all();
            }
        }

        Call (const Call&) = delete;
        Call& operator= (const Call&) = delete;

        // The listener may have left between the start of the walk and this call.
        bool isAllowed() const { return ! record.removed.load(); }

        static int countOnThisThread (const ListenerRecord& record)
        {
            int count = 0;
            for (auto* call = innermost; call != nullptr; call = call->outer)
                count += &call->record == &record;
            return count;
        }

    private:
        ListenerRecord& record;
        Call* outer;
        inline static thread_local Call* innermost = nullptr;
    };

    // No new call starts from now on. Waits for those on other threads, but not for one that this very
    // call comes from.
    void remove (std::chrono::milliseconds longest)
    {
        removed.store (true);
        const int own = Call::countOnThisThread (*this);
        std::unique_lock hold (lock);
        callEnded.wait_for (hold, longest, [&] { return running.load() == own; });
    }

    void* const listener;
    const int priority;

private:
    std::atomic<int> running{ 0 };
    std::atomic<bool> removed{ false };
    std::mutex lock;
    std::condition_variable callEnded;
};

// Listeners of one kind, each in the list once; the list owns none of them. Any thread may add, remove
// and call at any time, also from inside a call. A listener that was removed gets no further call, and
// one that joined during a call is reached by the next one. Calls allocate no memory.
//
// Remove a listener before its most derived destructor has ended, and hold no lock that the listener
// takes: removal waits up to 500 ms for a call that runs on another thread.
template <typename T>
class ListenerList
{
public:
    // Adds behind all others. False for null and for a listener that is in the list already.
    bool add (T* listener)
    {
        return insert (listener, 0, [] (const Records& present, int) { return present.size(); });
    }

    // Adds at its place in a list that is sorted by ascending priority. Use either this or the above.
    bool addByPriority (T* listener, int priority)
    {
        return insert (listener, priority,
                       [] (const Records& present, int order)
                       {
                           size_t low = 0, high = present.size();
                           while (low < high)
                           {
                               const auto middle = (low + high) / 2;
                               if (present[middle]->priority == order)
                                   return middle;
                               if (present[middle]->priority < order)
                                   low = middle + 1;
                               else
                                   high = middle;
                           }
                           return low;
                       });
    }

    // False when it was not in the list.
    bool remove (T* listener)
    {
        std::shared_ptr<ListenerRecord> leaving;
        {
            const std::lock_guard hold (changes);
            const auto old = records.get();
            if (old == nullptr)
                return false;

            auto next = std::make_shared<Records>();
            next->reserve (old->size());
            for (const auto& record : *old)
                if (record->listener == toKey (listener))
                    leaving = record;
                else
                    next->push_back (record);
            if (leaving == nullptr)
                return false;
            records.set (std::move (next));
        }
        leaving->remove (std::chrono::milliseconds (500));
        return true;
    }

    bool contains (const T* listener) const
    {
        const auto now = records.get();
        return now != nullptr
               && std::any_of (now->begin(), now->end(),
                               [&] (const auto& record) { return record->listener == toKey (listener); });
    }

    size_t size() const
    {
        const auto now = records.get();
        return now == nullptr ? 0 : now->size();
    }

    bool isEmpty() const { return size() == 0; }

    // Call `function` (T&) for every listener. When it returns a bool, false ends the walk.
    // The result is false when the walk was ended that way.
    template <typename Function>
    bool callNewestFirst (Function&& function) const
    {
        const auto now = records.get();
        if (now != nullptr)
            for (auto record = now->rbegin(); record != now->rend(); ++record)
                if (! callOne (**record, function))
                    return false;
        return true;
    }

    // In the order of joining, or of ascending priority.
    template <typename Function>
    bool callOldestFirst (Function&& function) const
    {
        const auto now = records.get();
        if (now != nullptr)
            for (const auto& record : *now)
                if (! callOne (*record, function))
                    return false;
        return true;
    }

private:
    using Records = std::vector<std::shared_ptr<ListenerRecord>>;

    static void* toKey (const T* listener) { return const_cast<std::remove_const_t<T>*> (listener); }

    template <typename FindPlace>
    bool insert (T* listener, int priority, FindPlace&& findPlace)
    {
        if (listener == nullptr)
            return false;

        const std::lock_guard hold (changes);
        const auto old = records.get();
        auto next = old == nullptr ? std::make_shared<Records>() : std::make_shared<Records> (*old);
        for (const auto& record : *next)
            if (record->listener == toKey (listener))
                return false;

        const auto place = static_cast<std::ptrdiff_t> (findPlace (*next, priority));
        next->insert (next->begin() + place, std::make_shared<ListenerRecord> (toKey (listener), priority));
        records.set (std::move (next));
        return true;
    }

    template <typename Function>
    static bool callOne (ListenerRecord& record, Function& function)
    {
        const ListenerRecord::Call call (record);
        if (! call.isAllowed())
            return true;

        T& listener = *static_cast<T*> (record.listener);
        if constexpr (std::is_same_v<std::invoke_result_t<Function&, T&>, bool>)
            return function (listener);
        else
            function (listener);
        return true;
    }

    std::mutex changes; // Held while a new list is made from the old one.
    Published<Records> records;
};

} // namespace Tarv
