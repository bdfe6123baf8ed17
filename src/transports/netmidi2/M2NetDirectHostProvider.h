#pragma once

#include "foundation/ApplicationSettings.h"
#include "foundation/AutoDelete.h"
#include "foundation/BTimer.h"
#include "midi/master/KsMasterListener.h"
#include "midi/ports/MidiDeviceListListener.h"
#include "midi/routing/MIDIRoute.h"
#include "platform/lock.h"
#include "transports/netmidi2/M2NetHostFactory.h"

#include <atomic>
#include <memory>
#include <vector>

namespace Tr
{

// Offers single MIDI ports of this computer as endpoints of their own: what a peer plays there comes out of
// the port, and what the port receives goes to him. An endpoint is there while its ports are; the user's
// choice stays.
//
// Any thread may call it. Hosts are started and stopped on the thread "Direct hosts", one after the other.
class M2NetDirectHostProvider : public Tarv::AutoDelete,
                                public KsMasterListener,
                                private MidiDeviceListListener,
                                private NetMIDIDeviceBase::Listener,
                                private M2NetHostFactory::MainHostListener,
                                private Tarv::BTimer::Listener
{
public:
    // A device, or one port that has no partner. A value.
    struct Port
    {
        MIDIAlias* input = nullptr;
        MIDIAlias* output = nullptr;
        Tarv::BString name;
        bool isExposed = false, isAvailable = false, hasHost = false;
        int localPort = 0, connectedSessions = 0;

        Tarv::BString describeStatus() const;
    };

    class Listener
    {
    public:
        virtual ~Listener() = default;
        virtual void directHostsChanged (M2NetDirectHostProvider&) = 0;
    };

    static M2NetDirectHostProvider* getInstance();
    static M2NetDirectHostProvider* getExisting();

    M2NetDirectHostProvider();
    ~M2NetDirectHostProvider() override;

    // Once the MIDI manager runs.
    void start();

    // True when it changed something. A withdrawn port forgets the peers that were connected there.
    bool setPortExposed (const Port&, bool isExposed);

    // All ports that can be exposed and those that are, sorted by name.
    std::vector<Port> listSelectablePorts() const;

    Tarv::ListenerList<Listener> listeners;

    // -netmidi2ExposeDirectHost PORT, -netmidi2UnexposeDirectHost PORT
    void handleMasterCommand (Tarv::BStringList& arguments) override;
    void settingsLoading (Tarv::ApplicationSettings& settings) override;
    void onSaveSettings (Tarv::ApplicationSettings& settings) override;

private:
    // It blocks the routes of its sessions.
    struct Exposed : MIDIRoute::Blocker
    {
        MIDIAlias* input = nullptr;
        MIDIAlias* output = nullptr;
        Tarv::BString name;
        std::atomic<bool> isWithdrawn{ false };
        std::shared_ptr<M2NetHost> host; // on the thread "Direct hosts"
    };

    using ExposedPorts = std::vector<std::shared_ptr<Exposed>>;

    ExposedPorts getExposed() const;
    std::shared_ptr<Exposed> findBySession (const NetMIDIDeviceBase&) const;
    std::shared_ptr<M2NetHost> getHost (const Exposed&) const;
    void setHost (Exposed&, std::shared_ptr<M2NetHost>);
    static bool isAvailable (const MIDIAlias* input, const MIDIAlias* output);
    void load (Tarv::ApplicationSettings&);
    bool update (Exposed&);
    static void releaseRoutes (Exposed&);
    void exposeExpected();
    void changeByCommand (const Tarv::BString& name, bool isExposed);

    void scheduleUpdate() { updateTimer.start(); }

    void onTimer (Tarv::BTimer*) override;

    void listChanged() override { scheduleUpdate(); }

    void mainHostChanged() override { scheduleUpdate(); }

    void deviceConnected (NetMIDIDeviceBase&) override;
    void deviceDisconnected (NetMIDIDeviceBase&, bool byPeer, uint32_t reason,
                             const Tarv::BString& message) override;

    std::atomic<bool> isRunning{ false };
    mutable Mutex lock; // also for the hosts of these ports
    ExposedPorts ports GUARDED_BY (lock);
    // Those that were asked for by name before any port was there.
    std::vector<Tarv::BString> expectedPorts GUARDED_BY (lock);
    bool isLoaded GUARDED_BY (lock) = false;
    Tarv::BTimer updateTimer;
};

} // namespace Tr
