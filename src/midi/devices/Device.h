#pragma once

#include "foundation/BString.h"
#include "foundation/WorkInTurn.h"
#include "midi/devices/DeviceState.h"
#include "platform/lock.h"

#include <atomic>
#include <cstdint>
#include <vector>

namespace Tarv
{
class BXmlElement;
}

namespace Tr
{

class DeviceManager;

// A piece of hardware that isn't a MIDI port, or an alias. An alias is a name that stands for such a device,
// and can be assigned to another one.
//
// Requesters share a device. It opens in the directions that any of them requests, and closes when there is
// no request left. When it vanishes, the requests stay, and it opens again when it returns.
//
// Devices belong to their manager and live as long as it does. The public functions are thread-safe. Call
// them without a lock that a listener of the manager needs.
class Device
{
public:
    // Base of objects that use devices. A requester is never called, only counted.
    class Requester
    {
    public:
        Requester() = default;
        virtual ~Requester(); // withdraws all its requests; a requester without any may outlive the devices
        Requester (const Requester&) = delete;
        Requester& operator= (const Requester&) = delete;

    private:
        friend class Device;
        std::atomic<int> requests{ 0 }; // may be too high, because requests for destroyed devices count too
    };

    // What a request asks for. Without a direction it asks for both. The other bits say in which cases the
    // request waits instead of failing.
    enum Mode : uint32_t
    {
        input = deviceInput,
        output = deviceOutput,
        waitWhileUnassigned = 0x4,
        waitWhileMissing = 0x8,
        waitAfterFailure = 0x10 // until the next change among the devices
    };

    enum Flag : uint32_t
    {
        alias = 0x1,
        hasInput = 0x2,
        hasOutput = 0x4,
        configIsSaved = 0x10,
        hidden = 0x20,                 // from the user
        usedForMIDI = 0x40,            // has MIDI ports
        keepsMIDIPorts = 0x80,         // its MIDI ports must not be removed
        noPersistentDevice = 0x2000000 // left without a device on purpose
    };

    Device (DeviceManager& owner, const Tarv::BString& deviceName, uint32_t initialFlags);
    virtual ~Device();

    Device (const Device&) = delete;
    Device& operator= (const Device&) = delete;

    // --- What it is -----------------------------------------------------------------------------------

    Tarv::BString getName() const; // unique among the devices, and among the aliases, of a manager
    Tarv::BString displayName() const;
    Tarv::BString toText() const;

    DeviceState getState() const; // of an alias: that of its device

    int getIndex() const { return index; } // in the manager's list

    bool hasFlag (uint32_t bits) const { return (flags.load() & bits) != 0; }

    void setFlag (uint32_t bits, bool on, bool notify = true);

    bool isAlias() const { return hasFlag (alias); }

    bool isDestroyed() const { return getState() == DeviceState::destroyed; }

    // --- Use ------------------------------------------------------------------------------------------

    // A requester has one request for each device. A new request replaces the previous one. Returns false if
    // the device isn't open and the request doesn't wait. The request stays in any case: unless you withdraw
    // it, the device may open later.
    bool addRequester (Requester* requester, uint32_t mode);

    // Withdraws the request, or one direction of it. Returns false if there is none.
    bool removeRequester (Requester* requester, uint32_t directions = deviceBoth);

    // --- Aliases --------------------------------------------------------------------------------------

    // Returns the device that an alias stands for, or null if it is unassigned. Any other device returns
    // itself.
    Device* resolve() { return isAlias() ? target.load() : this; }

    const Device* resolve() const { return isAlias() ? target.load() : this; }

    // Null unassigns the alias. Returns false if this isn't an alias, or if `device` is one.
    bool setTarget (Device* device);
    bool assignAlias (const Tarv::BString& deviceName); // the device may be absent

    // Call this when the device replaces another one. Takes over the configuration of that one, unless this
    // device has its own.
    void inheritConfig (const Device& former);

    // --- Deleting and storing it ----------------------------------------------------------------------

    // Destroys an alias, or a device whose state is `unplugged`, together with its aliases. Returns false for
    // any other device.
    bool destroy();

    // Writes the configuration as the user has set it. Returns false if that is the default.
    virtual bool saveConfig (Tarv::BXmlElement& element) const = 0;

    // Whether the user or a project has chosen a configuration, even if it equals the default.
    virtual bool hasConfig() const = 0;

    // Reads the user's configuration from the element. If the element has none, the default is set.
    //
    // With `isLent`, the configuration is that of a project, and is in force until the loan ends. If the
    // element has none, the loan ends.
    virtual void loadConfig (const Tarv::BXmlElement& element, bool isLent) = 0;

protected:
    // These open and close directions, at least one. One thread at a time calls them, without a lock. If that
    // thread belongs to the device itself, they must not wait for it.
    virtual bool openImpl (uint32_t directions) = 0;
    virtual void closeImpl (uint32_t directions) = 0;

    // Takes over the configuration of another device of the same kind, including a lent one.
    virtual void copyConfigFrom (const Device& other) = 0;

    // Whether the calling thread is one that closeImpl may wait for.
    virtual bool isOwnThread() const { return false; }

    // Whether the device is open but no longer works.
    virtual bool isBroken() const { return false; }

    // Call this when the device has found that it is broken. The device is closed, and its requests wait for
    // its return.
    void closeBroken();

    // Call this when the configuration has changed. If the device is open, it is closed and opened again.
    // Listeners are called only once, after that.
    void openAgain();

    // The system's name for the device, without the number that tells devices with the same name apart.
    Tarv::BString getBaseName() const;

    // Whether this is an unassigned alias with a configuration, which its next device will get.
    std::atomic<bool> ownConfig{ false };

private:
    friend class DeviceManager;

    struct Request
    {
        const void* requester; // a Requester, or the alias that passes on its requests
        uint32_t mode;
    };

    // The lock of all devices and their managers. Nothing is called or awaited while it is held.
    static Mutex lock;

    // Functions with a parameter `hold` may release the lock for a while.
    void setState (DeviceState next) REQUIRES (lock);
    uint32_t directions() const REQUIRES (lock);
    uint32_t requestedDirections() const REQUIRES (lock);
    uint32_t requestedMode() const REQUIRES (lock);
    void setRequest (const void* requester, uint32_t mode) REQUIRES (lock);
    bool reduceRequest (const void* requester, uint32_t released) REQUIRES (lock);
    bool waitFor (Mode reason) REQUIRES (lock);
    bool serve (Lock& hold) REQUIRES (lock);
    void release (Lock& hold) REQUIRES (lock);
    void serveAgain (Lock& hold) REQUIRES (lock);
    void takeTurn (Lock& hold, void (Device::*step) (Lock&)) UNCHECKED;
    void takeStep (void (Device::*step) (Lock&));
    void reopen();
    void openAndClose (Lock& hold) REQUIRES (lock);
    void closeUseless (Lock& hold) REQUIRES (lock);
    void closeLost (Lock& hold) UNCHECKED;
    void openNow (Lock& hold) UNCHECKED;
    void closeNow (Lock& hold) UNCHECKED;
    void end() REQUIRES (lock);

    DeviceManager& manager;
    std::atomic<uint32_t> flags;
    std::atomic<DeviceState> state;
    std::atomic<Device*> target{ nullptr }; // of an alias; never an alias itself
    std::atomic<int> index{ -1 };

    Tarv::BString name GUARDED_BY (lock);
    Tarv::BString baseName GUARDED_BY (lock);
    Tarv::BString description GUARDED_BY (lock);
    std::vector<Request> requests GUARDED_BY (lock);
    bool isPresent GUARDED_BY (lock) = false; // seen by the last scan
    bool isLost GUARDED_BY (lock) = false;    // whether it has been absent since it was opened
    // Whether all requests were served, or wait, after the last attempt to open the device.
    bool isServed GUARDED_BY (lock) = false;
    bool notificationOwed GUARDED_BY (lock) = false;

    Tarv::WorkInTurn work; // opens and closes the device; called without the lock
};

} // namespace Tr
