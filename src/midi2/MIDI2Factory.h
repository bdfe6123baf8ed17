#pragma once

#include "foundation/AutoDelete.h"
#include "foundation/BString.h"
#include "foundation/BTimer.h"
#include "foundation/ChangeNotice.h"
#include "foundation/ListenerList.h"
#include "foundation/WorkInTurn.h"
#include "midi/master/KsMasterListener.h"
#include "midi/ports/MIDIMessage.h"
#include "midi2/MIDI2Device.h"
#include "midi2/MIDI2DeviceInfo.h"
#include "platform/lock.h"

#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <set>
#include <vector>

namespace Tarv
{
class ApplicationSettings;
class BXmlElement;
} // namespace Tarv

namespace Tr
{

// Owns the MIDI 2.0 devices of this system and what they have heard of others, and starts and stops them with
// the application master.
//
// Devices, records and all that belongs to them are the business of one piece of work at a time (`work`):
// they have no locks. The master's thread waits for its turn; timers and MIDI threads leave theirs and go on.
// The operations below are called inside that work, unless they say otherwise.
class MIDI2Factory : public Tarv::AutoDelete, public KsMasterListener, private Tarv::BTimer::Listener
{
public:
    class Listener // Called newest first, 10 ms after a change. Nothing calls this yet.
    {
    public:
        virtual ~Listener() = default;

        virtual void onFactoryChanged (MIDI2Factory&) {}

        virtual void onDeviceInfoChanged (MIDI2DeviceInfo&) {}

        virtual void onDeviceInfoRemoved (MIDI2DeviceInfo&) {}
    };

    static MIDI2Factory* instance(); // joins the master's listeners
    static MIDI2Factory* getExisting();

    MIDI2Factory();
    ~MIDI2Factory() override;

    Tarv::WorkInTurn work;

    // --- From any thread ------------------------------------------------------------------------------

    // Ends all devices, while the MIDI manager still carries their farewell. Whether they were to run is
    // kept.
    void shutdown();

    // A message for a device, and the wish to look at its ports. Both return at once.
    void post (int64_t device, MIDIAlias* source, const MIDIMessage& message);
    void wake();

    // What the above left: done soon, on the timer thread "MIDI-CI". Tests call it themselves.
    void processPending();

    // The same for a device, if it is still there.
    void runFor (int64_t device, const std::function<void (MIDI2Device&)>& function);

    // --- Devices --------------------------------------------------------------------------------------

    void startDevices();
    void stopDevices();

    bool isRunning() const { return running; }

    bool isStartRequested() const { return startRequested; }

    void requestStart();

    bool isUmpEnabled() const { return umpEnabled; }

    void setUmpEnabled (bool on);

    MIDI2Device& addDevice (const Tarv::BString& name, const Tarv::BString& input,
                            const Tarv::BString& output);
    void removeDevice (MIDI2Device&);

    const std::vector<std::unique_ptr<MIDI2Device>>& getDevices() const { return devices; }

    // Names are compared ignoring case. Null when there is none; a context reports that.
    MIDI2Device* findDevice (const Tarv::BString& name, const char* context = "") const;
    MIDI2Device* findDeviceUsingPort (const MIDI2Device& other, bool isInput) const; // another enabled one
    MIDI2Device* findDeviceByMUID (int muid) const;

    // --- Remote devices -------------------------------------------------------------------------------

    const std::vector<std::unique_ptr<MIDI2DeviceInfo>>& getRemotes() const { return remotes; }

    MIDI2DeviceInfo* findDeviceInfo (int muid) const;

    // At most so many are kept: the one that has been silent longest makes room.
    MIDI2DeviceInfo& addDeviceInfo (int muid);
    void removeDeviceInfo (int muid);
    static constexpr size_t maxRemotes = 1024;

    void deviceInfoChanged (MIDI2DeviceInfo&);
    void changeRemoteMUID (MIDI2DeviceInfo&, int next);

    int chooseMUID (int old) const;

    // --- Changes and settings -------------------------------------------------------------------------

    // Listeners hear of all changes in a batch together.
    Tarv::ChangeNotice changes;
    void markChanged(); // the factory itself

    Tarv::ListenerList<Listener> listeners;
    Tarv::ListenerList<MIDI2Device::Listener> deviceListeners; // of all devices

    // Off: devices last until the program ends.
    bool isPersistent = false;

    void loadSettings (Tarv::ApplicationSettings& settings);
    void saveSettings (Tarv::ApplicationSettings& settings);

    // --- The master, on its thread --------------------------------------------------------------------

    void handleMasterCommand (Tarv::BStringList& arguments) override;
    void settingsLoading (Tarv::ApplicationSettings& settings) override;
    void beforeStartup() override;
    void onSaveSettings (Tarv::ApplicationSettings& settings) override;
    void masterShutdown() override;

    void tellChanges(); // For the timer, and for tests.

private:
    struct Arrival
    {
        int64_t device;
        MIDIAlias* source;
        std::vector<uint8_t> message;
    };

    static constexpr size_t maxArrivals = 1024; // Later ones are dropped.

    void onTimer (Tarv::BTimer* timer) override;
    bool readDefinitions (const Tarv::BXmlElement& element);
    std::unique_ptr<Tarv::BXmlElement> writeDefinitions();

    std::vector<std::unique_ptr<MIDI2Device>> devices;
    std::vector<std::unique_ptr<MIDI2DeviceInfo>> remotes, removedRemotes;
    std::set<MIDI2DeviceInfo*> changedRemotes;
    int64_t lastNumber = 0;
    bool running = false, startRequested = false, changed = false;
    bool umpEnabled = false;
    std::atomic<bool> isShuttingDown{ false };

    Mutex arrivalLock;
    std::deque<Arrival> arrivals GUARDED_BY (arrivalLock);
    std::atomic<bool> isWakeDue{ false };

    Tarv::BTimer changeTimer, pendingTimer;
};

} // namespace Tr
