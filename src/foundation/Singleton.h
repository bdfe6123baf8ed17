#pragma once

#include "foundation/AutoDelete.h"
#include "foundation/ErrorMessageCallback.h"
#include "platform/lock.h"

#include <atomic>
#include <type_traits>

namespace Tarv
{

// Holds the one object of a class: made on first use by any thread, deleted by AutoDelete::deleteAll
// when the class derives from AutoDelete. The class keeps it as a static object of its source file:
//
//     static constinit Singleton<Alerts> theAlerts { "Alerts" };
//     Alerts* Alerts::getInstance() { return theAlerts.get(); }
//     Alerts* Alerts::getExisting() { return theAlerts.getExisting(); }
//     Alerts::~Alerts() { theAlerts.deleted (this); ... }
//
// The constructor may ask for other singletons, but not for its own, and waits for no thread: that thread may
// ask for this object.
template <typename T>
class Singleton
{
public:
    explicit constexpr Singleton (const char* nameOfClass) : className (nameOfClass) {}

    // Never null. Asked for after its deletion at exit, it is made anew and an error is reported.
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

    // Null before the first use and after the deletion; makes nothing.
    T* getExisting() const { return instance.load(); }

    // The first thing in the destructor of T.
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
