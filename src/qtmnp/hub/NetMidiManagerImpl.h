#pragma once

#include "foundation/Alerts.h"
#include "foundation/AppEvents.h"
#include "foundation/BList.h"
#include "foundation/BTimer.h"
#include "foundation/net/BHostName.h"
#include "midi/master/KsMasterListener.h"
#include "midi/ports/MidiManagerInitializer.h"
#include "platform/lock.h"
#include "qtmnp/discovery/NetMidiDirectory.h"
#include "qtmnp/hub/NetMidiClient.h"
#include "qtmnp/hub/NetMidiDev.h"
#include "qtmnp/hub/NetMidiManager.h"
#include "qtmnp/hub/NetMidiServer.h"

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

namespace Tarv
{
class BXmlElement;
struct CommandCall;
} // namespace Tarv

namespace Tr
{

// The own network protocol as the rest of the program uses it: discovery, the server, the connections to
// other servers, and the devices that connected peers become. As a port family it lists two MIDI ports for
// each.
//
// It is made before the MIDI manager and the master, joins both, and starts and stops with the master. Any
// thread may call everything.
class NetMidiManagerImpl : public NetMidiManager,
                           public KsMasterListener,
                           public MidiManagerInitializer,
                           public Tarv::BHostName::Listener,
                           public Tarv::Alerts::Listener,
                           private Tarv::AppEvents::Listener,
                           private Tarv::BTimer::Listener,
                           private NetMidiDirectory::Owner
{
public:
    static NetMidiManagerImpl* getInstance();
    static NetMidiManagerImpl* getExisting();

    NetMidiManagerImpl();
    ~NetMidiManagerImpl() override;

    // --- Running (NetMidiManagerImpl.cpp) ---------------------------------------------------------------

    // Fills in the local identity. Everything that needs it does this first.
    void initialize();

    NetMidiIdentity getLocalIdentity(); // what others learn about this computer

    bool startDiscovery();

    void stopDiscovery() { directory.stop(); }

    bool isDiscoveryRunning() const { return directory.isRunning(); }

    void queryAllNow() { directory.queryAllNow(); }

    // Starts a running server anew, which ends its sessions. When the port is taken it listens on another one
    // and returns false.
    bool startServer();
    bool isServerRunning() const;

    // Ends all sessions. startServer() begins again.
    void shutdown();

    bool isShuttingDown() const { return shuttingDown; }

    // The setters return whether the value changed. A running server moves to a new port as soon as no
    // session stands there.
    bool setPort (int newPort);
    bool setCreateRoutes (bool on);

    bool setServerPassword (const Tarv::BString& password) { return server.setPassword (password); }

    Tarv::BString getServerPassword() const { return server.getPassword(); }

    // Empty: the name of the computer. Others refuse who has one of fewer than 2 bytes, so that is none.
    bool setServerName (const Tarv::BString& name);
    bool setLocalIdentity (const NetMidiIdentity&);

    // A name that the user chose stays.
    void checkHostNameChange() override;

    // --- What discovery knows ---------------------------------------------------------------------------

    NetMidiDirectory* getDirectory() { return &directory; }

    using IdentityVisitor = std::function<void (const NetMidiIdentity&)>;

    void visitRemoteIdentities (const IdentityVisitor&) const;

    std::optional<NetMidiIdentity> findServer (const PeerKey& peer) const { return directory.find (peer); }

    // As users mean it: see Tarv::matchName.
    std::optional<NetMidiIdentity> findDirectoryIdentity (const Tarv::BString& name) const;

    // For the devices of other protocols: whether the same peer speaks this one too.
    bool isInDirectory (const PeerKey& peer) const { return findServer (peer).has_value(); }

    // --- Connections (NetMidiManagerImplConnections.cpp) -------------------------------------------------

    // To the server of the peer, since the user wants it. Deferred, it returns at once.
    bool connect (const PeerKey&, bool deferred);

    // The whole name. With an empty directory it waits for half a second.
    bool connect (const Tarv::BString& name);
    bool connectOrAccept (const Tarv::BString& name); // as users mean it

    // Ends what there is with this peer, for good, and forgets him. The address that the user gave for him
    // stays; one where nobody has answered yet goes by its own name. An empty reason means "user
    // disconnected". False when there was nothing.
    bool disconnect (const NetMidiIdentity&, const Tarv::BString& reason);
    bool disconnectByName (const Tarv::BString& name, const Tarv::BString& reason); // as users mean it

    // Forgets the address that the user gave, and by which this peer was found. False when there is none.
    bool removeManualHost (const NetMidiIdentity&);

    bool acceptClient (const PeerKey& client) { return server.accept (client); }

    bool acceptWaitingSessions() { return server.acceptAll(); }

    bool hasWaitingSession() const { return server.findWaiting() != nullptr; }

    // To the first client that is asked for one, or to that of a server.
    bool submitPassword (const Tarv::BString& password);
    bool submitPasswordTo (const PeerKey&, const Tarv::BString& password);
    bool isAnyPasswordRequested() const;
    bool isPasswordRequested (const PeerKey&) const;
    bool isAnyClientConnecting() const;

    // The established session with this peer, whichever side began it. Null when there is none.
    std::shared_ptr<TCP_MIDI_Transceiver> findSession (const PeerKey&) const;

    void visitSessions (const std::function<void (TCP_MIDI_Transceiver&)>&) const; // live ones
    void visitClientTargets (const IdentityVisitor&) const;                        // Nothing calls this yet.

    // --- The list of connections ------------------------------------------------------------------------

    std::vector<ConnectionInfo> listConnections (bool separate = false, const PeerKey& only = {}) const;

    // --- Devices (NetMidiManagerImplDevices.cpp) ---------------------------------------------------------

    bool hasDevices() const;
    bool isDeviceActive (const PeerKey&) const;
    Tarv::BString getVirtualPortName (const PeerKey&) const; // empty when he has none

    // Its entries in the MIDI manager. Null when he is not connected.
    PeerPort::Ends findDevicePorts (const PeerKey&) const;

    // --- Settings of "MIDI.network" (NetMidiManagerImplNetworkSettings.cpp) ------------------------------

    static bool isDiscoverable();
    void setDiscoverable (bool on);
    static bool isDiscoveryEnabled();
    void setDiscoveryEnabled (bool on);

    // Whether a peer who gave the password needs no question. For all protocols that have passwords.
    static bool isPasswordEnough();
    static void setPasswordEnough (bool isEnough);

    // Devices whose coming and going is not shown. Names are compared exactly.
    static bool isSilentNotification (const Tarv::BString& name);
    void addSilentNotification (const Tarv::BString& name);
    void removeSilentNotification (const Tarv::BString& name);

    // The name for the virtual port of a peer.
    Tarv::BString makeDeviceName (const NetMidiIdentity&) const;

    // --- Settings file (NetMidiManagerImplSettings.cpp) --------------------------------------------------

    // What the user has chosen, and the connections that stand, so that they come back.
    void settingsLoading (Tarv::ApplicationSettings&) override;
    void onSaveSettings (Tarv::ApplicationSettings&) override;
    Tarv::BXmlElement saveSettingsElement();

    // From this element or from a child of it. False when neither is one of ours.
    bool loadSettingsElement (const Tarv::BXmlElement&);

    // --- For the server, the clients and the devices ----------------------------------------------------

    // The device of that peer, whichever side connected.
    std::shared_ptr<NetMidiDev> getOrCreateDevice (const NetMidiDev::Peer&);
    std::shared_ptr<NetMidiDev> findDeviceById (const Tarv::BString& portId) const;

    // An established session gets its ports.
    void joinDevice (TCP_MIDI_Transceiver&, const NetMidiDev::Peer&);

    // A session has begun or ended, or the peer is expected back or no longer.
    void peerChanged (const PeerKey&);
    void forgetPeer (const PeerKey&);

    // How a peer without a session stands.
    PeerPort::Link findLink (const PeerKey&) const;
    void reportEnd (const NetMidiDev::End&, const PeerPort::Ends& entries);

    bool askMayConnect (const NetMidiIdentity&, ConnectionKind, Tarv::BString& reason) const;
    void notifyConnectionClosed (const NetMidiDev::End&);
    void notifyConnectionState (const NetMidiDev::Peer&, SessionState);

    using Clients = std::vector<std::shared_ptr<NetMidiClient>>;

    Clients getClients() const;
    std::shared_ptr<NetMidiClient> findTarget (const PeerKey&) const; // the client that is to connect there
    void removeClient (const NetMidiClient*);

    NetMidiServer& getServer() { return server; }

    void startAlertTimer() { startOnce (alertTimer, isAlertDue); }

    // --- Port family ------------------------------------------------------------------------------------

    int32_t typeCode() const override;
    Tarv::BString typeName (bool isInput) const override;
    Tarv::BString familyName() const override;
    std::unique_ptr<MidiDeviceBase> createPort (const MidiDeviceDescriptor&) override;

    // --- Events -----------------------------------------------------------------------------------------

    void handleMasterCommand (Tarv::BStringList& arguments) override; // NetMidiManagerImplCommands.cpp

    void beforeStartup() override;
    void masterShutdown() override;
    void onManagerReady() override;

    void onStarted() override { wakeClients(); }

    void hostNameChanged (const Tarv::BString&) override { checkHostNameChange(); }

    void onAlertAction (const Tarv::BString& id, const Tarv::BString& action) override;

protected:
    void enumerate (bool isInput, Descriptors&) override;

private:
    void resumed (Tarv::AppEvents*) override;
    void onTimer (Tarv::BTimer*) override;

    // For the directory.
    void directoryChanged() override { startOnce (directoryChangeTimer, isDirectoryChangeDue); }

    double lastContactTime (const PeerKey&) override;

    // A burst of events gets one call. Strangers may cause events without end: they don't put it off.
    static void startOnce (Tarv::BTimer& timer, std::atomic<bool>& isDue)
    {
        if (! isDue.exchange (true))
            timer.start();
    }

    void announce();
    void wakeClients();
    void changePort (const Tarv::CommandCall&);

    bool keepConnected (const PeerKey&, bool deferred); // as he wanted before
    std::shared_ptr<NetMidiClient> takeClientFor (const PeerKey&, bool& isNew);
    PeerKey findServerToConnect (const Tarv::BString& name) const;
    void forgetOthers (const std::vector<PeerKey>& named);
    std::vector<NetMidiIdentity> getConnectedIdentities() const;

    void refreshAlerts();

    std::vector<std::shared_ptr<NetMidiDev>> getDevices (bool activeOnly) const;
    std::shared_ptr<NetMidiDev> findDevice (const PeerKey&) const;
    void askForRefresh();

    std::once_flag initialized;
    std::atomic<bool> shuttingDown{ false };

    Mutex clientChoice; // One thread at a time gives a client its target.
    mutable Mutex clientsLock;
    Clients clients GUARDED_BY (clientsLock);

    mutable Mutex devicesLock;
    // All that were ever made.
    std::map<PeerKey, std::shared_ptr<NetMidiDev>> devices GUARDED_BY (devicesLock);

    Tarv::BTimer directoryChangeTimer;
    Tarv::BTimer alertTimer;
    Tarv::BTimer portTimer; // while the server has to use another port
    std::atomic<bool> isDirectoryChangeDue{ false };
    std::atomic<bool> isAlertDue{ false };

    NetMidiServer server;
    NetMidiDirectory directory;
};

} // namespace Tr
