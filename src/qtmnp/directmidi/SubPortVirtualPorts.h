#pragma once

#include "foundation/BString.h"
#include "foundation/WorkInTurn.h"
#include "midi/routing/MIDIAlias.h"
#include "midi/routing/MIDIRoute.h"
#include "qtmnp/session/QTMNP_SubPort.h"

#include <functional>
#include <map>
#include <mutex>
#include <vector>

namespace Tr
{

class AbstractSubPortMIDIFactory;
class MidiManagerDev;

// The name for the virtual ports of a peer's port, cut to 25 bytes where that is possible. `adjust` may
// change each proposal; an empty one means that there are to be no virtual ports.
Tarv::BString makeVirtualPortName (const Tarv::BString& name, const Tarv::BString& host,
                                   const std::function<Tarv::BString (const Tarv::BString&)>& adjust);

// What open sub-ports get besides their own MIDI ports: a virtual port, which other programs see, with the
// routes to it; and in direct-route mode, routes to and from all ports of this computer.
//
// Any thread may call everything. The work on all sub-ports is done one after the other.
class SubPortVirtualPorts
{
public:
    explicit SubPortVirtualPorts (AbstractSubPortMIDIFactory& owner) : factory (owner) {}

    // Makes everything as the state of the sub-port wants it.
    void synchronise (QTMNP_SubPort&);

    // Only removes the routes that are no longer wanted.
    void releaseRoutes (QTMNP_SubPort&);

    // The entries of the virtual ports for this peer, also of those that stay for his return.
    std::vector<MidiManagerDev*> findVirtualPorts (const Tarv::BString& host) const;

    // The ports of peers whose virtual port has this name.
    std::vector<QTMNP_SubPort_Info> findHolders (const Tarv::BString& name) const;

private:
    struct Direct
    {
        MIDIRoute* route;
        bool isFromPeer;
    };

    struct Port
    {
        QTMNP_SubPort_Info info;
        Tarv::BString name;            // of its virtual port, from the first wish for one until it is removed
        MIDIRoute* fromPeer = nullptr; // The router keeps every route, so these stay valid.
        MIDIRoute* toPeer = nullptr;
        std::vector<Direct> directRoutes;
    };

    Tarv::BString getBaseName (QTMNP_SubPort&, bool isWanted);
    void dropName (const QTMNP_SubPort&);
    void release (MIDIRoute&);

    void removeVirtualPortRoutes (QTMNP_SubPort&);
    void removeDirectRoutes (QTMNP_SubPort&);
    bool updateVirtualPorts (QTMNP_SubPort&);
    bool addVirtualPortRoutes (QTMNP_SubPort&);
    void addDirectRoutes (QTMNP_SubPort&);

    MIDIAlias* getPortAlias (QTMNP_SubPort&, bool isInput) const;

    AbstractSubPortMIDIFactory& factory;
    MIDIRoute::Blocker virtualPortBlocker, directBlocker;
    Tarv::WorkInTurn work;

    mutable std::mutex lock;             // Guards what follows.
    std::map<Tarv::BString, Port> ports; // by identifier text
};

} // namespace Tr
