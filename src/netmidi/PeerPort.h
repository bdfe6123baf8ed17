#pragma once

#include "foundation/BString.h"
#include "netmidi/PeerKey.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>

namespace Tr
{

class MidiManagerDev;

// The virtual port that a peer has on this computer, for all other programs, and the routes between it and
// the ports of one connection to him. Whoever has such a connection owns one of these and says how things
// stand; everything else is done on the thread "Peer ports".
//
// All connections of a peer share his virtual port, whatever protocol they speak, and one of them plays
// there. It stays while a connection stands or is on its way, and while the settings want it to, over the end
// of the program too: then it is there again before the peer is. Ports that the user made serve the peer of
// their name, and are never changed.
class PeerPort
{
public:
    // Where the connection stands.
    enum class Link
    {
        over,
        expected, // The peer is expected back.
        onItsWay,
        stands
    };

    enum Direction : uint8_t
    {
        fromPeer = 1, // Programs listen to him.
        toPeer = 2,
        both = 3
    };

    enum class FurtherRoutes
    {
        none,
        virtualPorts, // to and from all of them
        allPorts
    };

    struct State
    {
        PeerKey peer;
        Tarv::BString part;        // One of the ports that he offers has a virtual port of its own.
        Tarv::BString name;        // for the virtual port, after `naming`; empty: there is to be none
        uint8_t directions = both; // that the connection plays in
        uint8_t sides = both;      // of the virtual port: what the connection may still open belongs to it
        Link link = Link::over;
        bool isGuest = false; // He calls this computer.
        bool isRouted = true; // else the virtual port is there, and nothing more
        FurtherRoutes furtherRoutes = FurtherRoutes::none;

        bool operator== (const State&) const = default;
    };

    // The ports of the connection itself, in the MIDI manager; null while one is not there.
    struct Ends
    {
        MidiManagerDev* input = nullptr;
        MidiManagerDev* output = nullptr;
    };

    // Called on the thread "Peer ports", without a lock.
    class Owner
    {
    public:
        virtual ~Owner() = default;

        virtual Ends findOwnPorts() = 0;

        virtual void portsReady() {} // once in each connection

        // It has had none for 15 seconds.
        virtual void portsMissing() {}

        // The connection has ended, and now its ports and routes have gone too.
        virtual void portsGone() {}

        // Those of another connection of this peer have. Ports go by his name, so nobody may want this one
        // any more.
        virtual void othersGone() {}
    };

    // The protocol decides which connection plays: both computers have to take the same one.
    PeerPort (Owner&, const char* protocolId);
    ~PeerPort();

    PeerPort (const PeerPort&) = delete;
    PeerPort& operator= (const PeerPort&) = delete;

    // Any thread may call these, whatever locks it holds. `look` tells how things stand. It is asked again
    // after that was taken over, until nothing is new: another thread may have seen more, and told it before.
    void follow (const std::function<State()>& look);
    void set (const State&);
    void connectedAnew(); // The connection that stands is another one than before.

    Tarv::BString getName() const; // of the virtual port; empty while there is none
    Ends findVirtualPorts() const; // of the MIDI manager, not with a lock held

    // The user sends the peer away. What he has joined to these ports of the connection, or to the virtual
    // one, stays, and waits without an alert.
    void dismissPorts (const Tarv::BString& fromPeerName, const Tarv::BString& toPeerName) const;

    // The connection is over, and the owner is called no more. For its most derived destructor: waits for a
    // call that runs.
    void end();

    // Changes the names of all virtual ports for peers: a prefix and a suffix. To be set before the first
    // one.
    static std::atomic<Tarv::BString (*) (const Tarv::BString&)> naming;

private:
    friend class PeerPortKeeper;
    struct Connection;

    Owner& owner;
    const std::shared_ptr<Connection> connection;
};

} // namespace Tr
