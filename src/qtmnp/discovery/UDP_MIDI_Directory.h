#pragma once

#include "foundation/BList.h"
#include "foundation/BString.h"
#include "foundation/BStringList.h"
#include "foundation/ListenerList.h"
#include "foundation/net/BNetAddress.h"
#include "foundation/net/BNetWatcher.h"
#include "platform/lock.h"
#include "platform/sockets.h"
#include "qtmnp/discovery/DirectoryTables.h"
#include "qtmnp/discovery/HostLookup.h"
#include "qtmnp/session/qResult.h"
#include "qtmnp/session/qThread.h"

#include <atomic>
#include <optional>
#include <vector>

// Finds the servers of others in the local network, and lets them find the own one. It decides nothing:
// DirectoryTables does. Any thread may call; nobody is called, and nothing awaited, while a lock is held.
// While another program has its port, an alert says so, and it goes on trying.
//
// A derived class calls stop() in its own destructor.
class UDP_MIDI_Directory : private Tarv::BNetWatcher::Listener
{
public:
    using Identity = Tr::NetMidiIdentity;

    // Called on the thread that caused the event, mostly that of the directory. Nothing calls this yet.
    class Listener
    {
    public:
        virtual ~Listener() = default;

        virtual void directoryDeleted (UDP_MIDI_Directory*) {}

        virtual void remoteIdentitiesChanged (UDP_MIDI_Directory*) {}

        virtual void unicastHostsChanged (UDP_MIDI_Directory*) {}

        // When this peer was last heard of in another way, in seconds of the clock of the program; 0 for
        // never.
        virtual double lastContactTime (UDP_MIDI_Directory*, const Identity&) { return 0; }

        virtual void socketRestarting (UDP_MIDI_Directory*) {}
    };

    explicit UDP_MIDI_Directory (const Tarv::BString& nameInLog);
    ~UDP_MIDI_Directory() override;

    Tarv::ListenerList<Listener> listeners; // The newest is called first.

    // The directories of this computer find each other, and no others. Counts from the next start.
    std::atomic<bool> loopbackOnly{ false };

    // With port 0 the system chooses one.
    qResult start (int port);

    // Takes half a second when others have to be told.
    void stop();

    bool isRunning() const { return state == State::running; }

    int getPort() const;

    // Whether it learns of others, and they of this computer. Those whose address the user gave are asked in
    // any case, and who asks this computer alone is answered.
    void setDiscovery (bool on);
    void setExposed (bool on);

    // Asks everybody now, and often for a while.
    void queryAllNow();

    // A session's peer doesn't answer: asks everybody, at most once a second, however many sessions wait.
    void lookAround();

    // The server's last sign of life at its place, in seconds; 0 when it isn't there.
    double lastHeard (const Identity&) const;

    // --- Identities -------------------------------------------------------------------------------------

    // Of this computer. They are announced while the directory runs.
    void addLocalIdentity (const Identity&);
    void removeLocalIdentity (const Tarv::BString& identityName);

    std::vector<Identity> getRemoteIdentities() const;

    // Whether a server has announced itself from there. It may listen elsewhere.
    bool hasPeerFrom (const Tarv::BNetAddress&) const;
    int countEntries() const; // local and remote ones

    // --- Hosts outside the own networks -----------------------------------------------------------------

    // A host that has only a name is looked up meanwhile.
    bool addUnicastHost (const Tarv::BNetAddress&); // False when it is there already.
    bool removeUnicastHost (const Tarv::BNetAddress&);
    bool hasUnicastHost (const Tarv::BNetAddress&) const;
    void listUnicastHosts (Tarv::BList<Tarv::BNetAddress>&) const;
    void setUnicastHosts (const Tarv::BStringList& texts);

    // --- Networks that are left alone, by their broadcast addresses --------------------------------------

    void setExcludedNetworks (const Tarv::BStringList& texts);
    std::vector<Tarv::BNetAddress> getExcludedNetworks() const;

    // For tests by the user: most datagrams get lost, in all directories.
    static inline std::atomic<bool> isFlaky{ false };

protected:
    virtual void onUnicastHostsChanged() {}

    virtual void onRemoteIdentitiesChanged() {}

    // Who is expected finds room even in a flood. Called under the lock.
    virtual Tr::Acquaintance findAcquaintance (const Identity&) const { return {}; }

    virtual std::optional<Tr::PeerBond> findBond (const Tr::PeerBond::Sign&) const { return {}; }

    virtual void onBondShown (const Tr::PeerBond::Sign&, const Tarv::BNetAddress& /*place*/) {}

    virtual double lastContactTime (const Identity&);
    virtual qResult restartSocket();

private:
    // The only one that opens and closes the socket while it runs. Others shut the socket down to wake it.
    class UpdateThread : public qThread
    {
    public:
        explicit UpdateThread (UDP_MIDI_Directory& owner) : qThread ("QTNMP Directory"), directory (owner) {}

    private:
        qResult execute() override;

        UDP_MIDI_Directory& directory;
    };

    enum class State
    {
        stopped,
        starting,
        running,
        stopping
    };

    void addressesChanged (const Tarv::BList<Tarv::BNetAddress>& added,
                           const Tarv::BList<Tarv::BNetAddress>& removed) override;

    void releaseSocket();
    qResult openSocket();
    void showPortTaken (bool isTaken); // by another program
    std::vector<DirectoryTables::Network> listNetworks() const;
    void updateNetworks();
    platform::Socket getSocket() const;
    bool receive (double nextMaintenance);
    ssize_t takeDatagram (const platform::Socket&, int flags); // As recvfrom: errno tells of a failure.
    void maintain();

    // Leaves the lock and does what the tables want done. Returns whether there was something to send.
    bool finish (Lock& hold) UNCHECKED;
    void send (const platform::Socket&, const std::vector<DirectoryWork::Datagram>&);
    void checkSilentPeers (const std::vector<DirectoryWork::SilentPeer>&);

    const Tarv::BString name;
    std::atomic<State> state{ State::stopped };
    std::optional<double> lastOpening; // A socket that breaks at once shall not be made again and again.
    std::atomic<bool> hasNewNetworks{ false }; // since then
    bool isPortTakenShown = false;             // As the socket, this belongs to the thread while it runs.

    mutable Mutex lock;
    DirectoryTables tables GUARDED_BY (lock);
    platform::Socket socket GUARDED_BY (lock);
    uint32_t lostDatagrams GUARDED_BY (lock) = 0; // of the socket, when peers were last silent
    std::optional<double> lastLoss GUARDED_BY (lock);
    Mutex sendOrder; // Taken before the other lock is left: datagrams go out in the order of events.

    HostLookup lookup;
    UpdateThread thread{ *this };
};
