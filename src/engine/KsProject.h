#pragma once

#include "engine/KsPreset.h"
#include "foundation/BString.h"
#include "foundation/ListenerList.h"
#include "platform/lock.h"

#include <memory>
#include <vector>

namespace Tr
{

// The current project: whether one is loaded, and its presets. One object serves all projects that are
// loaded in a run, so listeners join once. Any thread may use it; listeners are called without a lock.
class KsProject : public std::enable_shared_from_this<KsProject>
{
public:
    class Listener
    {
    public:
        virtual ~Listener() = default;

        virtual int order() const { return 50; } // Lower ones are called first.

        virtual void presetSwitched (KsProject&, KsPreset&) {}

        virtual void closing (KsProject&) {} // The presets are still as they were.

        virtual void closed (KsProject&) {}
    };

    using Presets = std::vector<std::shared_ptr<KsPreset>>;

    void addListener (Listener* listener) { listeners.addByPriority (listener, listener->order()); }

    void removeListener (Listener* listener) { listeners.remove (listener); }

    void open(); // a file was loaded
    std::shared_ptr<KsPreset> addPreset (const Tarv::BString& name); // Nothing calls this yet.

    Presets presets() const;
    int findPresetByName (const Tarv::BString& name) const; // exactly; -1 when there is none

    // Switches all presets off and forgets them. With `notify` listeners hear of the beginning and the end.
    // Does nothing when there is no project.
    void close (bool notify);

private:
    friend class KsPreset;
    void switchPreset (KsPreset& preset, bool isActive);

    mutable Mutex lock; // also for the question which presets are active
    bool isOpen GUARDED_BY (lock) = false;
    Presets list GUARDED_BY (lock);

    Tarv::ListenerList<Listener> listeners;
};

} // namespace Tr
