#pragma once

namespace Tarv
{

// Base of the singletons that go when the program ends. Singleton<T> registers them; the application
// object, or the main function of a console program, ends with deleteAll().
class AutoDelete
{
public:
    AutoDelete() = default;
    virtual ~AutoDelete();

    AutoDelete (const AutoDelete&) = delete;
    AutoDelete& operator= (const AutoDelete&) = delete;

    // Does nothing for an object that is registered already, and while deleteAll runs.
    static void registerInstance (AutoDelete* object);

    // A registered object that uses others until its own end goes before all that are there now.
    static void deleteBeforeOthers (AutoDelete* object);

    // Deletes all registered objects, the newest first. What is made meanwhile stays.
    static void deleteAll();

    // True from the first call of deleteAll on: work that would outlive the program can be skipped.
    static bool shutdownStarted();
};

} // namespace Tarv
