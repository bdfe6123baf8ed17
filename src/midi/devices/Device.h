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

// A piece of hardware that is no MIDI port, or an alias: a name that stands for such a device and can be
// given to another one.
//
// Requesters share a device. It opens in the directions that any of them asks for, and closes when nobody
// does any more. When it vanishes, the requests stay, and it opens again when it returns.
//
// Devices belong to their manager and live as long as it does. Any thread may call the public operations,
// without a lock that a listener of the manager needs.
class Device
{
public:
    // Who uses devices. It is never called, it only counts.
    class Requester
    {
    public:
        Requester() = default;
        virtual ~Requester(); // withdraws all its requests; without any it may outlive the devices
        Requester (const Requester&) = delete;
        Requester& operator= (const Requester&) = delete;

    private:
        friend class Device;
        std::atomic<int> requests{ 0 }; // or more: those for deleted devices count too
    };

    // What a request asks for. Without a direction it means both. The other bits say in which cases the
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
        keepsMIDIPorts = 0x80,         // and they are not to be removed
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

    // --- Using it -------------------------------------------------------------------------------------

    // A requester has one request for each device; a new one replaces it. False when the device isn't open
    // and the request doesn't wait. The request stays in any case: withdraw it, or the device opens later.
    bool addRequester (Requester* requester, uint32_t mode);

    // Withdraws the request, or one direction of it. False when there is none.
    bool removeRequester (Requester* requester, uint32_t directions = deviceBoth);

    // --- Aliases --------------------------------------------------------------------------------------

    // The device that an alias stands for, null when it is unassigned; any other device itself.
    Device* resolve() { return isAlias() ? target.load() : this; }

    const Device* resolve() const { return isAlias() ? target.load() : this; }

    // False for what is no alias, and for another alias as its target. Null unassigns.
    bool setTarget (Device* device);
    bool assignAlias (const Tarv::BString& deviceName); // which need not be there

    // --- Deleting and storing it ----------------------------------------------------------------------

    // False unless it is an alias or unplugged. Aliases of the device end with it.
    bool destroy();

    // Its configuration as the user has set it. False when that is the default.
    virtual bool saveConfig (Tarv::BXmlElement& element) const = 0;

    // Takes the user's configuration from the element, or one that is lent: that is in force until the loan
    // ends. An element without one means the default, or ends the loan.
    virtual void loadConfig (const Tarv::BXmlElement& element, bool isLent) = 0;

protected:
    // They open and close directions; at least one is given. One thread at a time calls them, without a
    // lock. Both may be called by a thread of the device itself, and then must not wait for it.
    virtual bool openImpl (uint32_t directions) = 0;
    virtual void closeImpl (uint32_t directions) = 0;

    // Takes over the configuration of another device of the same kind, what is lent to it too.
    virtual void copyConfigFrom (const Device& other) = 0;

    // Whether the calling thread is one that closeImpl may wait for.
    virtual bool isOwnThread() const { return false; }

    // Whether the device is open but no longer works.
    virtual bool isBroken() const { return false; }

    // The device has found that it is broken: closes it. The requests wait for its return.
    void closeBroken();

    // Closes the device if it is open, and opens it again for its requests: with another configuration.
    // Listeners only hear of the outcome.
    void openAgain();

    // How the system calls it: without the number that tells devices of one name apart.
    Tarv::BString getBaseName() const;

    // Whether an alias has a configuration to hand to its next device.
    std::atomic<bool> ownConfig{ false };

private:
    friend class DeviceManager;

    struct Request
    {
        const void* requester; // or the alias that passes its requests on
        uint32_t mode;
    };

    // That of all devices and their managers. Nobody is called or awaited under it.
    static Mutex lock;

    // Those that take the scope may leave the lock for a while.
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
    bool isLost GUARDED_BY (lock) = false;    // It was away since it was opened.
    bool isServed GUARDED_BY (lock) = false;  // All requests are, or wait, as of the last attempt to open it.
    bool notificationOwed GUARDED_BY (lock) = false;

    Tarv::WorkInTurn work; // Opens and closes the device. Brought without the lock.
};

} // namespace Tr
