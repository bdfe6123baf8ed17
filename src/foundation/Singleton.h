#pragma once

#include "foundation/AutoDelete.h"
#include "foundation/ErrorMessageCallback.h"
#include "platform/lock.h"

#include <atomic>
#include <type_traits>

namespace Tarv
{

// Holds the only object of a class. The object is created on first use, on any thread. If the class derives
// from AutoDelete, AutoDelete::deleteAll deletes the object. The class keeps the Singleton as a static object
// of its source file:
//
//     static constinit Singleton<Alerts> theAlerts { "Alerts" };
//     Alerts* Alerts::getInstance() { return theAlerts.get(); }
//     Alerts* Alerts::getExisting() { return theAlerts.getExisting(); }
//     Alerts::~Alerts() { theAlerts.deleted (this); ... }
//
// The constructor may use other singletons, but not its own. It must not wait for another thread, because
// that thread may ask for this object.
template <typename T>
class Singleton
{
public:
    explicit constexpr Singleton (const char* nameOfClass) : className (nameOfClass) {}

    // Never null. If the object was already deleted at the end of the program, creates a new one and reports
    // an error.
    T* get()
    {
        if (auto* existing = instance.load())
            return existing;

        T* created = nullptr;
        bool returned = false;
        {
            const Lock hold (creation);
            if (auto* existing = instance.load())
                return existing;
            created = new T();
            instance.store (created);
            returned = wasDeleted.load();
            if constexpr (std::is_base_of_v<AutoDelete, T>)
                AutoDelete::registerInstance (created);
        }
        if (returned)
            debugPrintf (2, "Cannot re-instantiate %s!", className);
        return created;
    }

    // Null before the first use and after the deletion. Never creates the object.
    T* getExisting() const { return instance.load(); }

    // The destructor of T must call this first.
    void deleted (const T* leaving)
    {
        if (instance.load() == leaving)
        {
            instance.store (nullptr);
            wasDeleted.store (true);
        }
    }

private:
    const char* const className;
    Mutex creation;
    std::atomic<T*> instance{ nullptr };
    std::atomic<bool> wasDeleted{ false };
};

} // namespace Tarv
