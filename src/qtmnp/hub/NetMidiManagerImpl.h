#pragma once

#include "foundation/Alerts.h"
#include "foundation/BList.h"
#include "foundation/BTimer.h"
#include "foundation/net/BHostName.h"
#include "midi/master/KsMasterListener.h"
#include "midi/ports/MidiDeviceListListener.h"
#include "midi/ports/MidiManagerInitializer.h"
#include "qtmnp/discovery/NetMidiDirectory.h"
#include "qtmnp/hub/NetMidiClient.h"
#include "qtmnp/hub/NetMidiDev.h"
#include "qtmnp/hub/NetMidiManager.h"
#include "qtmnp/hub/NetMidiServer.h"

#include <atomic>
#include <functional>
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
                           public MidiDeviceListListener,
                           public MidiManagerInitializer,
                           public Tarv::BHostName::Listener,
                           public Tarv::Alerts::Listener,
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

    // The setters return whether the value changed. A new port counts for the server from its next start.
    bool setPort (int newPort);

    bool setServerPassword (const Tarv::BString& password) { return server.setPassword (password); }

    Tarv::BString getServerPassword() const { return server.getPassword(); }

    bool setServerName (const Tarv::BString& name); // Empty: the name of the computer.
    bool setLocalIdentity (const NetMidiIdentity&);

    // A name that the user chose stays.
    void checkHostNameChange() override;

    // --- What discovery knows ---------------------------------------------------------------------------

    NetMidiDirectory* getDirectory() { return &directory; }

    using IdentityVisitor = std::function<void (const NetMidiIdentity&)>;

    void visitRemoteIdentities (const IdentityVisitor&) const;

    // The server of that name, ignoring case.
    std::optional<NetMidiIdentity> findServer (const Tarv::BString& name) const;

    // As users mean it: see matchName.
    std::optional<NetMidiIdentity> findDirectoryIdentity (const Tarv::BString& name) const;

    // For the devices of other protocols: whether the same peer speaks this one too.
    bool isInDirectory (const Tarv::BString& name, const Tarv::BString& instanceId) const;
    bool isInDirectoryAtAny (const Tarv::BString& name, const Tarv::BList<Tarv::BNetAddress>&) const;

    // --- Connections (ManagerConnections.cpp) -----------------------------------------------------------

    // To the server of that name. Deferred, it returns at once. With an empty directory it waits for half a
    // second.
    bool connect (const NetMidiIdentity& peer, bool deferred);
    bool connect (const Tarv::BString& name); // the same, not deferred
    bool connectOrAccept (const Tarv::BString& name);

    // Ends what there is with this peer, for good, and forgets him. An empty reason means "user
    // disconnected". False when there was nothing.
    bool disconnect (const NetMidiIdentity&, const Tarv::BString& reason);

    // The name as users mean it. Clients of exactly that name that wait for a decision are rejected instead.
    bool disconnectByName (const Tarv::BString& name, const Tarv::BString& reason);

    bool acceptClient (const NetMidiIdentity& client) { return server.acceptSession (client); }

    bool acceptWaitingSessions();

    bool hasWaitingSession() const { return server.getPendingConnection() != nullptr; }

    bool hasSession (const NetMidiIdentity& client) const
    {
        return server.findPendingConnection (client) != nullptr;
    }

    // To the first client that is asked for one, or to that of a server.
    bool submitPassword (const Tarv::BString& password);
    bool submitPasswordTo (const NetMidiIdentity& peer, const Tarv::BString& password);
    bool isAnyPasswordRequested() const;
    bool isPasswordRequested (const NetMidiIdentity& peer) const;
    bool isAnyClientConnecting() const;

    std::shared_ptr<TCP_MIDI_Transceiver> findClient (const NetMidiIdentity&) const;
    std::shared_ptr<TCP_MIDI_Transceiver> findClientByName (const NetMidiIdentity&) const;
    void visitSessions (const std::function<void (TCP_MIDI_Transceiver&)>&) const; // live ones
    void visitClientTargets (const IdentityVisitor&) const;
    void visitConnectedIdentities (const IdentityVisitor&) const;

    // --- The list of connections ------------------------------------------------------------------------

    std::vector<ConnectionInfo> listConnections (bool separate = false,
                                                 const NetMidiIdentity* filter = nullptr) const;

    // Whether the virtual port of that name belongs to a connection; with `includeOffline`, also to one that
    // may come back.
    bool isConnectionActive (const Tarv::BString& name, bool includeOffline) const;
    bool hasActiveConnection (const NetMidiIdentity&) const;

    // --- Devices (ManagerDevices.cpp) -------------------------------------------------------------------

    bool hasDevices() const;
    void visitDevices (const IdentityVisitor&) const;
    bool isDeviceActive (const NetMidiIdentity&) const;
    bool isDeviceActiveByName (const Tarv::BString& name) const;

    // The pairs of entries in the MIDI manager. Returns how many entries were handed over.
    using PortVisitor = std::function<void (MidiManagerDev& input, MidiManagerDev& output)>;
    int visitDevicePorts (const PortVisitor&, const NetMidiIdentity* filter, bool networkPorts,
                          bool virtualPorts) const;

    // --- Settings of "MIDI.network" (ManagerNetworkSettings.cpp) ----------------------------------------

    static bool isDiscoverable();
    void setDiscoverable (bool on);
    static bool isDiscoveryEnabled();
    void setDiscoveryEnabled (bool on);

    // Devices whose coming and going is not shown. Names are compared exactly.
    static bool isSilentNotification (const Tarv::BString& name);
    void addSilentNotification (const Tarv::BString& name);
    void removeSilentNotification (const Tarv::BString& name);

    // The name for the virtual ports of a peer; empty when it gets none.
    Tarv::BString makeDeviceName (const NetMidiDev::Peer&) const;

    // --- Settings file (ManagerSettings.cpp) ------------------------------------------------------------

    // What the user has chosen, and the connections that stand, so that they come back. Values from a command
    // line outlast those that are read later.
    void settingsLoading (Tarv::ApplicationSettings&) override;
    void onSaveSettings (Tarv::ApplicationSettings&) override;
    Tarv::BXmlElement saveSettingsElement();

    // From this element or from a child of it. False when neither is one of ours.
    bool loadSettingsElement (const Tarv::BXmlElement&);

    // --- For the server, the clients and the devices ----------------------------------------------------

    // The device of that name, whichever side connected. An inactive one may still have the peer of before.
    std::shared_ptr<NetMidiDev> getOrCreateDevice (const NetMidiDev::Peer&);
    std::shared_ptr<NetMidiDev> findDeviceById (const Tarv::BString& portId) const;

    // An established session gets its ports. At its end it leaves the device, which is then queued.
    void joinDevice (TCP_MIDI_Transceiver&, const NetMidiDev::Peer&);
    void queueDeviceUpdate (const std::shared_ptr<NetMidiDev>&);

    // A connection of this peer is over: his virtual ports go, unless he is expected back.
    void releaseDevicePorts (const NetMidiDev::Peer&, bool isPending);

    bool askMayConnect (const NetMidiIdentity&, ConnectionKind, Tarv::BString& reason) const;
    void notifyConnectionClosed (const NetMidiDev::End&);
    void notifyConnectionState (const NetMidiDev::Peer&, SessionState);

    using Clients = std::vector<std::shared_ptr<NetMidiClient>>;

    Clients getClients() const;
    std::shared_ptr<NetMidiClient> findClientByTarget (const Tarv::BString& name) const;
    void removeClient (const NetMidiClient*);

    NetMidiServer& getServer() { return server; }

    void startAlertTimer() { startOnce (alertTimer, isAlertDue); }

    // The thread on which devices get and lose their ports.
    static const char* const deviceThread;

    // --- Port family ------------------------------------------------------------------------------------

    int32_t typeCode() const override;
    Tarv::BString typeName (bool isInput) const override;
    Tarv::BString familyName() const override;
    std::unique_ptr<MidiDeviceBase> createPort (const MidiDeviceDescriptor&) override;

    // --- Events -----------------------------------------------------------------------------------------

    void handleMasterCommand (Tarv::BStringList& arguments) override; // ManagerCommands.cpp

    void beforeStartup() override;
    void masterShutdown() override;
    void onManagerReady() override;

    void onStarted() override { wakeClients(); }

    void listChanged() override;

    void hostNameChanged (const Tarv::BString&) override { checkHostNameChange(); }

    void onAlertAction (const Tarv::BString& id, const Tarv::BString& action) override;

protected:
    void enumerate (bool isInput, Descriptors&) override;

private:
    using Devices = std::vector<std::shared_ptr<NetMidiDev>>;

    void onTimer (Tarv::BTimer*) override;

    // For the directory.
    void directoryChanged() override { startOnce (directoryChangeTimer, isDirectoryChangeDue); }

    double lastContactTime (const NetMidiIdentity&) override;

    // A burst of events gets one call. Strangers may cause events without end: they don't put it off.
    static void startOnce (Tarv::BTimer& timer, std::atomic<bool>& isDue)
    {
        if (! isDue.exchange (true))
            timer.start();
    }

    void announce();
    void wakeClients();
    void changePort (const Tarv::CommandCall&);

    std::shared_ptr<NetMidiClient> takeClientFor (const Tarv::BString& name, bool& isNew);
    bool rejectWaitingSessions (const Tarv::BString& name);
    bool removeManualHost (const Tarv::BString& name);
    std::vector<NetMidiIdentity> getConnectedIdentities() const;

    void refreshAlerts();

    // What is still to be done about a device.
    struct DeviceUpdate
    {
        std::shared_ptr<NetMidiDev> device;
        std::optional<NetMidiDev::End> end; // of its last session, until the listeners know
    };

    Devices getDevices (bool activeOnly) const;
    std::shared_ptr<NetMidiDev> findDevice (const Tarv::BString& name) const;
    void processDeviceUpdates();
    bool updateDevice (DeviceUpdate&);
    void releaseDevice (NetMidiDev&, const NetMidiDev::End&);
    void reportPorts (NetMidiDev&);
    void reportEnd (NetMidiDev&, const NetMidiDev::End&);
    void askForRefresh();

    // Of a peer whose connection has ended.
    static bool keepsVirtualPorts (bool isPending);

    // What a command line has decided: settings that are read don't change it.
    struct Overrides
    {
        std::atomic<bool> autoStart{ false };
        std::atomic<bool> createRoutes{ false };
        std::atomic<bool> port{ false };
        std::atomic<bool> serverPassword{ false };
        std::atomic<bool> allowAll{ false };
        std::atomic<bool> serverName{ false };
    };

    Overrides overrides;

    std::once_flag initialized;
    std::atomic<bool> shuttingDown{ false };

    std::mutex clientChoice;        // One thread at a time gives a client its target.
    mutable std::mutex clientsLock; // Guards the clients.
    Clients clients;

    mutable std::mutex devicesLock; // Guards the next two.
    Devices devices;                // All that were ever made.
    std::vector<DeviceUpdate> updates;

    Tarv::BTimer updateTimer;
    Tarv::BTimer directoryChangeTimer;
    Tarv::BTimer alertTimer;
    Tarv::BTimer portTimer; // while the server has to use another port
    std::atomic<bool> isDirectoryChangeDue{ false };
    std::atomic<bool> isAlertDue{ false };

    NetMidiServer server;
    NetMidiDirectory directory;
};

} // namespace Tr
