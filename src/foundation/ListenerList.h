#pragma once

#include "foundation/Published.h"
#include "foundation/WaitForEnd.h"
#include "platform/lock.h"

#include <algorithm>
#include <atomic>
#include <iterator>
#include <memory>
#include <source_location>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

namespace Tarv
{

// What a ListenerList stores about one listener, whatever its type. The record counts the calls that are
// under way, so that the removal of the listener can wait for those on other threads.
class ListenerRecord
{
public:
    explicit ListenerRecord (void* listenerToKeep, int order = 0) :
        listener (listenerToKeep),
        priority (order)
    {
    }

    // Exists while the thread that created it may be inside the listener.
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
                const Lock hold (record.lock);
                record.callEnded.notify_all();
            }
        }

        Call (const Call&) = delete;
        Call& operator= (const Call&) = delete;

        // Whether the listener may be called. It may have been removed after the list was read.
        bool isAllowed() const { return ! record.removed.load(); }

        template <typename Condition>
        static int countOnThisThread (Condition&& isCounted)
        {
            int count = 0;
            for (auto* call = innermost; call != nullptr; call = call->outer)
                count += isCounted (call->record);
            return count;
        }

    private:
        ListenerRecord& record;
        Call* outer;
        inline static thread_local Call* innermost = nullptr;
    };

    bool isBusy() const { return running.load() > 0; }

    // No new call starts from now on.
    void remove() { removed.store (true); }

    // Waits for the calls on other threads. Doesn't wait for calls that the current thread is in.
    void waitForCalls (std::string_view kind)
    {
        const int own = Call::countOnThisThread ([this] (const auto& called) { return &called == this; });
        Lock hold (lock);
        waitForEnd (callEnded, hold, BString ("a call of ") + BString (kind),
                    [&] { return running.load() == own; });
    }

    void* const listener;
    const int priority;

private:
    std::atomic<int> running{ 0 };
    std::atomic<bool> removed{ false };
    Mutex lock;
    Condition callEnded;
};

// Listeners of one type, each in the list once. The list doesn't own them. Thread-safe: listeners can be
// added, removed and called at any time, also from inside a call. A removed listener gets no further call. A
// listener that is added during a call gets the next one. Calls allocate no memory.
//
// Remove a listener before its most derived destructor has ended. Removal waits for calls on other threads,
// however long they take, so hold no lock that the listener takes. Inside a call, a listener may remove only
// itself, because two listeners that remove each other would wait forever.
template <typename T>
class ListenerList
{
public:
    // Adds the listener behind all others. Returns false if it is null or already in the list.
    bool add (T* listener)
    {
        return insert (listener, 0, [] (const Records& present, int) { return present.size(); });
    }

    // Adds the listener at its place in a list that is sorted by ascending priority. Don't use both this and
    // `add` for the same list.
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

    // Returns false if the listener wasn't in the list. If another thread is removing it now, this waits too.
    bool remove (T* listener)
    {
        const auto isThis = [key = toKey (listener)] (const auto& record) { return record.listener == key; };
        const bool isInside = ListenerRecord::Call::countOnThisThread (isThis) > 0;
        Records awaited;
        bool wasInList = false;
        {
            const Lock hold (changes);
            std::erase_if (leaving, [] (const auto& record) { return ! record->isBusy(); });
            if (! isInside)
                std::copy_if (leaving.begin(), leaving.end(), std::back_inserter (awaited),
                              [&] (const auto& record) { return isThis (*record); });
            if (auto found = takeOut (isThis))
            {
                wasInList = true;
                found->remove();
                leaving.push_back (found);
                awaited.push_back (std::move (found));
            }
        }
        for (const auto& record : awaited)
            record->waitForCalls (kindOfListener());
        return wasInList;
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

    // These call `function` (T&) for every listener. If `function` returns false, no further listener is
    // called, and the result is false.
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

    // In the order in which the listeners were added, or by ascending priority.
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

    // Returns null if there is none.
    template <typename Condition>
    std::shared_ptr<ListenerRecord> takeOut (Condition&& isWanted)
    {
        const auto old = records.get();
        if (old == nullptr)
            return {};
        const auto found =
            std::find_if (old->begin(), old->end(), [&] (const auto& record) { return isWanted (*record); });
        if (found == old->end())
            return {};
        auto next = std::make_shared<Records> (old->begin(), found);
        next->insert (next->end(), found + 1, old->end());
        records.set (std::move (next));
        return *found;
    }

    // For the log, like "Tr::KsMasterListener".
    static std::string_view kindOfListener()
    {
        const std::string_view text = std::source_location::current().function_name();
        const auto name = text.substr (text.rfind ("T = ") + 4);
        return name.substr (0, name.find_first_of (";]"));
    }

    static void* toKey (const T* listener) { return const_cast<std::remove_const_t<T>*> (listener); }

    template <typename FindPlace>
    bool insert (T* listener, int priority, FindPlace&& findPlace)
    {
        if (listener == nullptr)
            return false;

        const Lock hold (changes);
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

    Mutex changes;                        // held while a new list is made from the old one
    Records leaving GUARDED_BY (changes); // removed, but perhaps still being called
    Published<Records> records;
};

} // namespace Tarv
