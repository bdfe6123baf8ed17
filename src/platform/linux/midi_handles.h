#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <utility>

namespace platform
{

// Gives out numbers for objects, above 0 and never one twice.
template <typename T>
class MidiHandles
{
public:
    uintptr_t add (std::shared_ptr<T> object)
    {
        const std::lock_guard hold (lock);
        objects.emplace (++last, std::move (object));
        return last;
    }

    std::shared_ptr<T> find (uintptr_t handle) const
    {
        const std::lock_guard hold (lock);
        const auto found = objects.find (handle);
        return found == objects.end() ? nullptr : found->second;
    }

    // The object leaves; a second call with the same handle gives null.
    std::shared_ptr<T> take (uintptr_t handle)
    {
        const std::lock_guard hold (lock);
        const auto found = objects.find (handle);
        if (found == objects.end())
            return nullptr;
        auto object = std::move (found->second);
        objects.erase (found);
        return object;
    }

    std::vector<std::shared_ptr<T>> all() const
    {
        const std::lock_guard hold (lock);
        std::vector<std::shared_ptr<T>> result;
        for (const auto& [handle, object] : objects)
            result.push_back (object);
        return result;
    }

private:
    mutable std::mutex lock;
    std::unordered_map<uintptr_t, std::shared_ptr<T>> objects;
    uintptr_t last = 0;
};

} // namespace platform
