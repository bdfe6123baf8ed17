#pragma once

#include "foundation/AutoDelete.h"
#include "foundation/BString.h"
#include "foundation/BTimer.h"
#include "foundation/ListenerList.h"
#include "midi/ports/IgnoringCase.h"
#include "midi/routing/MIDIAlias.h"
#include "midi/routing/MIDIAliasList.h"
#include "midi/routing/MidiLock.h"
#include "midi/routing/MidiPortTables.h"

#include <atomic>
#include <map>
#include <memory>
#include <vector>

namespace Tarv
{
class ApplicationSettings;
}

namespace Tr
{

// Owns all aliases: finds them by name, makes them on demand and assigns them to ports. Names are
// compared ignoring case, and the two directions never meet. Any thread may call; listeners are called
// without a lock, on the thread that made the change.
class MIDIAliasManager : public Tarv::AutoDelete, public Tarv::BTimer::Listener
{
public:
    // Called in the order of joining.
    class Listener
    {
    public:
        virtual ~Listener() = default;

        virtual void aliasesChanged() {} // after the calls below, also when ports or requests changed

        virtual void aliasAdded (MIDIAlias*) {}

        virtual void aliasChanged (MIDIAlias*) {}
    };

    static MIDIAliasManager* instance();
    static MIDIAliasManager* getExisting();

    MIDIAliasManager();
    ~MIDIAliasManager() override;

    // Changes between the two calls are told once, after the outermost end.
    void beginUpdate();
    void endUpdate();

    class Update
    {
    public:
        Update() : manager (*MIDIAliasManager::instance()) { manager.beginUpdate(); }

        ~Update() { manager.endUpdate(); }

        Update (const Update&) = delete;
        Update& operator= (const Update&) = delete;

    private:
        MIDIAliasManager& manager;
    };

    // Ports or names changed: binds the aliases again and tells the listeners.
    void notifyChanged();

    // Other aliases are in use: tells the listeners.
    void requestsChanged();

    // Whether all is as it was when the MIDI manager bound the aliases.
    bool areBound() const REQUIRES (MidiLock::shared) { return bound; }

    void setBound (bool on) REQUIRES (MidiLock::shared) { bound = on; }

    // The aliases in the order of their making. None ever goes; new ones come at the end.
    int count() const;
    MIDIAlias* getAlias (int index) const; // null when out of range

    // Null when there is none and `create` is not set. Flags of 0 or more replace those of a new alias.
    MIDIAlias* findAlias (const Tarv::BString& name, int direction, bool create = false, int flags = -1);
    int indexOf (const Tarv::BString& name, int direction) const;

    // As users mean it: see Tarv::matchName.
    MIDIAlias* findAliasLoose (const Tarv::BString& name, int direction, bool userAliasesOnly);

    // Both return the index of the new alias.
    int createAlias (const Tarv::BString& name, const Tarv::BString& device, int direction, int flags = -1);
    int addAlias (std::unique_ptr<MIDIAlias> alias);

    // As the user says it, which ends what a project has lent. Gives an alias another name (empty: keeps it)
    // and device. True when something was made or changed.
    bool assign (const Tarv::BString& name, int direction, const Tarv::BString& newName,
                 const Tarv::BString& device, bool create);
    bool assignDevice (const MIDIAlias& alias, const Tarv::BString& device);
    int assignOrCreate (const Tarv::BString& name, const Tarv::BString& device, int direction);

    // The device of the word that counts has another name now.
    void followDevice (MIDIAlias& alias, const Tarv::BString& device);

    // As a file says it: a project that lends, or the user's own. Adds the alias, or gives its name and
    // perhaps its device to the one that has this name. Returns the index; -1 for an invalid alias.
    int mergeAlias (std::unique_ptr<MIDIAlias> alias, bool takeDevice, const Tarv::BString& lender);
    MIDIAlias* addFromDefinition (const Tarv::BXmlElement& element, const Tarv::BString& lender = {});
    MIDIAlias* addFromJSON (const Tarv::BVar& value, Tarv::ErrorMessageCallback* errors,
                            const Tarv::BString& lender = {});

    // The project is closed: every alias stands again for what the user has said.
    void endLoans();

    // The names of aliases that are in use while their port isn't there.
    std::vector<Tarv::BString> listUnassigned() const;

    // The aliases whose device is this port.
    void collectAliasesOfDevice (const Tarv::BString& portName, int direction, MIDIAliasList& list) const;

    // Makes an alias for every port, and tells each whether its own is there. For the MIDI manager, after its
    // tables changed.
    void syncWithPorts();

    // What the user has said. Loading takes it back from the aliases that are not in the settings.
    void loadSettings (Tarv::ApplicationSettings& settings);
    void saveSettings (Tarv::ApplicationSettings& settings) const;

    void addListener (Listener* listener);
    void removeListener (Listener* listener); // may wait for a running call: hold no lock

    // Not owned; null takes them away again. Replacing them may wait for a running call.
    void setPortTables (MidiPortTables* tables);

    // See MidiPortTables; -1 also without tables.
    int findPartnerPort (int index, bool isInput) const;

    void onTimer (Tarv::BTimer* timer) override;

private:
    int find (const Tarv::BString& trimmedName, int direction) const REQUIRES (MidiLock::shared);
    int append (std::unique_ptr<MIDIAlias> alias) REQUIRES (MidiLock::shared);
    void rename (int index, const Tarv::BString& name) REQUIRES (MidiLock::shared);
    void noteEvent (MIDIAlias& alias, MIDIAlias::Flag mark) REQUIRES (MidiLock::shared);
    void noteChange() REQUIRES (MidiLock::shared);

    void deliver();

    std::vector<std::unique_ptr<MIDIAlias>> aliases GUARDED_BY (MidiLock::shared);
    std::multimap<Tarv::BString, int, IgnoringCase> byName GUARDED_BY (MidiLock::shared); // their indexes
    bool bound GUARDED_BY (MidiLock::shared) = false;
    int updateDepth GUARDED_BY (MidiLock::shared) = 0;
    bool changePending GUARDED_BY (MidiLock::shared) = false; // Listeners have yet to be told...
    bool
        eventsPending GUARDED_BY (MidiLock::shared) = false; // ...and so of single aliases, which are marked.
    Tarv::BString alertedNames GUARDED_BY (MidiLock::shared); // Empty while there is no alert.

    std::atomic<MidiPortTables*> currentTables{ nullptr };
    Tarv::ListenerList<MidiPortTables> portTables; // The same, so that calls can be waited for.
    Tarv::ListenerList<Listener> listeners;
    Tarv::BTimer alertTimer;
};

} // namespace Tr
