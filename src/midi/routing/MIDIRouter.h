#pragma once

#include "foundation/AutoDelete.h"
#include "foundation/ListenerList.h"
#include "midi/routing/MIDIAliasManager.h"
#include "midi/routing/MIDIRoute.h"
#include "midi/routing/MidiLock.h"
#include "midi/routing/RouteFeedback.h"

#include <memory>
#include <vector>

namespace Tarv
{
class BIniFile;
class BVar;
} // namespace Tarv

namespace Tr
{

// Owns all routes and finds the loops among them. It moves no messages: the MIDI manager listens to it
// and reads the routes. Any thread may call; listeners are called without a lock, the newest first.
class MIDIRouter : public Tarv::AutoDelete, public MIDIAliasManager::Listener
{
public:
    class Listener
    {
    public:
        virtual ~Listener() = default;

        virtual void routesChanged() {}
    };

    static MIDIRouter* instance();
    static MIDIRouter* getExisting();

    MIDIRouter();
    ~MIDIRouter() override;

    // Changes between the two calls are told once, after the outermost end.
    void beginUpdate();
    void endUpdate();

    class Update
    {
    public:
        Update() : router (*MIDIRouter::instance()) { router.beginUpdate(); }

        ~Update() { router.endUpdate(); }

        Update (const Update&) = delete;
        Update& operator= (const Update&) = delete;

    private:
        MIDIRouter& router;
    };

    // Routes by index, deleted ones included.
    int count() const;
    MIDIRoute* getRoute (int index) const; // null when out of range
    int countActiveRoutes() const;
    int findRoute (const MIDIRoute& route) const;

    // The index of the route, or of an equal one that exists. -1 when an alias is missing or invalid.
    // With mergeFlags an existing route takes over whether the new one is hidden and disabled.
    int add (std::unique_ptr<MIDIRoute> route, bool mergeFlags);
    int addRoute (MIDIAlias* from, MIDIAlias* to);
    int changeRoute (MIDIRoute* route, MIDIAlias* from, MIDIAlias* to);
    void removeAllRoutes(); // but for blocked ones

    // Whether messages of a reach b, over any number of routes.
    bool isRouted (MIDIAlias* a, MIDIAlias* b) const;

    // True when the mark of any route changed.
    bool detectFeedback();

    // For whoever has found that a route carries too much: see ReturnLoad.
    void restOverloadedRoutes();

    // For whoever carries messages along the routes, before it reads them: aliases may stand for other ports
    // by now, and so close loops.
    void followPorts();

    // For routes: their flags changed.
    void routeChanged (bool recheckFeedback);

    // Replaces all routes by those of a settings or project file. A lender is a project: see MIDIAlias.
    void loadRoutes (const Tarv::BIniFile& file, const Tarv::BString& lender = {});

    // The list of routes, but for those that are not to be stored, and back. No text means no routes; a
    // damaged one gives false and no routes either.
    void toJSON (Tarv::BVar& value) const;
    bool replaceByJSON (const Tarv::BString& text, const Tarv::BString& lender = {});

    void addListener (Listener* listener);
    void removeListener (Listener* listener); // may wait for a running call: hold no lock

    void aliasesChanged() override;

private:
    using Routes = std::vector<std::unique_ptr<MIDIRoute>>;

    void replaceRoutes (Routes next);

    MIDIRoute* findJoined (const MIDIAlias* from, const MIDIAlias* to, bool isDeleted) const
        REQUIRES (MidiLock::shared);
    bool markFeedback (MIDIRoute& route) REQUIRES (MidiLock::shared);
    bool markAllFeedback() REQUIRES (MidiLock::shared);
    void readPorts() REQUIRES (MidiLock::shared);
    void settle() REQUIRES (MidiLock::shared);

    void deliver();

    Routes routes GUARDED_BY (MidiLock::shared);
    mutable RouteFeedback loops GUARDED_BY (MidiLock::shared); // Numbers the ports as it meets them.
    int updateDepth GUARDED_BY (MidiLock::shared) = 0;
    bool changed GUARDED_BY (MidiLock::shared) = false;       // Listeners have yet to be told.
    bool feedbackDirty GUARDED_BY (MidiLock::shared) = false; // The loops have yet to be searched.

    Tarv::ListenerList<Listener> listeners;
};

} // namespace Tr
