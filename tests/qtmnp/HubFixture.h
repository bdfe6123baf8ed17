#pragma once

#include "RawPeer.h"
#include "midi/ports/TypeCodes.h"
#include "netmidi/devices/FakeNetFamily.h"
#include "qtmnp/hub/NetMidiManagerImpl.h"
#include "support/EventQueue.h"

#include <string>

namespace Tr
{

// Records the calls of a connection listener, such as "ports Studio" or "state Studio pending".
class HubRecorder : public NetMidiConnectionListener
{
public:
    support::EventQueue events;
    std::atomic<bool> allows{ true };

    void incomingConnectionRequested (const NetMidiIdentity& peer) override { add ("request ", peer); }

    void devicePortsReady (const NetMidiIdentity& peer, ConnectionKind, MidiManagerDev&,
                           MidiManagerDev&) override
    {
        add ("ports ", peer);
    }

    void deviceDisconnected (const NetMidiIdentity& peer, ConnectionKind, DisconnectCode,
                             const Tarv::BString& reason, MidiManagerDev&, MidiManagerDev&) override
    {
        add ("disconnected ", peer, ": " + reason);
    }

    void connectionClosed (const NetMidiIdentity& peer, ConnectionKind, bool, DisconnectCode,
                           const Tarv::BString& reason) override
    {
        add ("closed ", peer, ": " + reason);
    }

    void connectionStateChanged (const NetMidiIdentity& peer, ConnectionKind kind,
                                 SessionState state) override
    {
        if (kind == ConnectionKind::incoming)
            add ("state ", peer, BString (" ") + connectionStateName (state));
    }

    void passwordRequested (const NetMidiIdentity& peer, bool wasWrong) override
    {
        add (wasWrong ? "wrong password " : "password ", peer);
    }

    bool mayConnect (const NetMidiIdentity&, ConnectionKind, Tarv::BString& reason) override
    {
        if (! allows)
            reason = "not today";
        return allows;
    }

private:
    using BString = Tarv::BString;

    void add (const char* event, const NetMidiIdentity& peer, const BString& more = {})
    {
        events.add ((event + peer.knownName() + more).c_str());
    }
};

// Returns the key of the peer with this name. An unknown peer gets a key, too.
inline PeerKey findOrExpectPeer (const char* name)
{
    const auto known = Peers::instance()->findByText (name);
    return known.uniqueName().equals (name, true) ? known : Peers::instance()->expect (name);
}

inline int countRoutes (const std::string& peer)
{
    int count = 0;
    auto* router = MIDIRouter::instance();
    for (int i = 0; const auto* route = router->getRoute (i); ++i)
        count += ! route->hasFlag (MIDIRoute::deleted)
                 && (route->getFrom()->getName() == ("From " + peer).c_str()
                     || route->getTo()->getName() == ("To " + peer).c_str());
    return count;
}

// Whether MIDI from a peer reaches its virtual port, and MIDI from there reaches the peer.
inline bool isReady (const std::string& peer)
{
    const auto isOpen = [] (const std::string& name, int direction)
    {
        auto* alias = MIDIAliasManager::instance()->findAlias (name.c_str(), direction);
        return alias != nullptr
               && MidiManager::instance()->getAliasPortState (alias) == MidiManager::openRequested;
    };
    return countRoutes (peer) == 2 && isOpen ("From " + peer, MIDIAlias::input)
           && isOpen (peer + " Virtual Out", MIDIAlias::output)
           && isOpen (peer + " Virtual In", MIDIAlias::input) && isOpen ("To " + peer, MIDIAlias::output);
}

// Sends MIDI into the virtual port of a peer, as another program does.
inline bool play (const std::string& peer, const ByteVector& bytes)
{
    auto* alias = MIDIAliasManager::instance()->findAlias ((peer + " Virtual In").c_str(), MIDIAlias::input);
    MIDIMessage message (bytes.data(), static_cast<int> (bytes.size()));
    return alias != nullptr && MidiManager::instance()->sendToAlias (alias, message);
}

// A running hub. Its only ports are virtual ones and those of its peers. Its server and its directory use
// free network ports on the loopback interface.
class HubFixture : public NetFixture
{
protected:
    HubFixture() : virtualPorts (*ZMIDIFactory::instance()), hub (*NetMidiManagerImpl::getInstance())
    {
        manager.addFactory (&virtualPorts);
        hub.connectionListeners.add (&heard);
        hub.getServer().loopbackOnly = true;
        hub.setPort (0);
        hub.setServerName ("Hub");
        EXPECT_TRUE (hub.startServer());
        serverPort = hub.getServer().getPort();
    }

    ~HubFixture() override { delete &hub; }

    // Connects a client that then waits for the decision whether it is accepted. A client with another `id`
    // is another peer, whatever its name. If `id` is null, the name is the id, too.
    RawPeer knock (const char* name, const char* id = nullptr) const
    {
        auto peer = RawPeer::connectTo (serverPort);
        peer.requestSession (name, QTMNP_Cap_MIDI, id == nullptr ? name : id);
        return peer;
    }

    // Connects a client that the user accepts, and waits for its ports and routes. By then the listeners have
    // been told of it.
    RawPeer enter (const char* name)
    {
        auto peer = knock (name);
        EXPECT_TRUE (waitFor ([&] { return hub.acceptWaitingSessions(); })) << name;
        EXPECT_EQ (peer.waitFor (QTMNP_MT_SessionEstablished).type, QTMNP_MT_SessionEstablished) << name;
        EXPECT_TRUE (waitUntilReady (name)) << name;
        heard.events.takeUntil (std::string ("ports ") + name);
        return peer;
    }

    static bool waitUntilReady (const std::string& peer)
    {
        return waitFor ([&] { return isReady (peer); });
    }

    ZMIDIFactory& virtualPorts;
    NetMidiManagerImpl& hub;
    HubRecorder heard;
    int serverPort = 0;
};

// Records what goes out through the virtual ports, such as "Studio Virtual Out 90 3C 40".
class VirtualPortRecorder : public MIDIMessageListener
{
public:
    VirtualPortRecorder() { MidiManager::instance()->addOutputListener (this); }

    ~VirtualPortRecorder() override { MidiManager::instance()->outputListeners.remove (this); }

    void receive (MIDIAlias* alias, MIDIMessage& message, bool&) override
    {
        if (alias->getFamilyCode() == TypeCode::ZMID)
            played.add (
                (alias->getName() + " " + Tarv::BString::hexDump (message.data, message.length)).c_str());
    }

    support::EventQueue played;
};

} // namespace Tr
