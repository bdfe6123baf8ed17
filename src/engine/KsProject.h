#pragma once

#include "engine/KsPreset.h"
#include "foundation/BString.h"
#include "foundation/ListenerList.h"
#include "platform/lock.h"

#include <memory>
#include <vector>

namespace Tr
{

// The current project: whether one is loaded, and its presets. One object serves all projects that are loaded
// in a run, so listeners are added only once. Thread-safe. Listeners are called without a lock.
class KsProject : public std::enable_shared_from_this<KsProject>
{
public:
    class Listener
    {
    public:
        virtual ~Listener() = default;

        virtual int order() const { return 50; } // lower ones are called first

        virtual void presetSwitched (KsProject&, KsPreset&) {}

        virtual void closing (KsProject&) {} // the presets haven't been switched off yet

        virtual void closed (KsProject&) {}
    };

    using Presets = std::vector<std::shared_ptr<KsPreset>>;

    void addListener (Listener* listener) { listeners.addByPriority (listener, listener->order()); }

    void removeListener (Listener* listener) { listeners.remove (listener); }

    void open();                                                     // call this when a file was loaded
    std::shared_ptr<KsPreset> addPreset (const Tarv::BString& name); // Not used yet.

    Presets presets() const;
    int findPresetByName (const Tarv::BString& name) const; // an exact match; -1: none

    // Switches all presets off and forgets them. With `notify`, listeners are called before and after that.
    // Does nothing if there is no project.
    void close (bool notify);

private:
    friend class KsPreset;
    void switchPreset (KsPreset& preset, bool isActive);

    mutable Mutex lock; // also guards which presets are active
    bool isOpen GUARDED_BY (lock) = false;
    Presets list GUARDED_BY (lock);

    Tarv::ListenerList<Listener> listeners;
};

} // namespace Tr
