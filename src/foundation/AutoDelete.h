#pragma once

namespace Tarv
{

// Base class of the singletons that are deleted when the program ends. Singleton<T> registers them. The
// application object, or the main function of a console program, calls deleteAll() as its last step.
class AutoDelete
{
public:
    AutoDelete() = default;
    virtual ~AutoDelete();

    AutoDelete (const AutoDelete&) = delete;
    AutoDelete& operator= (const AutoDelete&) = delete;

    // Does nothing if the object is already registered, or while deleteAll runs.
    static void registerInstance (AutoDelete* object);

    // Lets deleteAll delete this registered object before all others that are registered now. Call this if
    // the object uses others until its own end.
    static void deleteBeforeOthers (AutoDelete* object);

    // Deletes all registered objects, the newest first. Objects that are created meanwhile are not deleted.
    static void deleteAll();

    // Whether deleteAll has been called. Then work that would outlive the program can be skipped.
    static bool shutdownStarted();
};

} // namespace Tarv
