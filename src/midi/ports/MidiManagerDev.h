#pragma once

#include "foundation/BString.h"
#include "foundation/ListenerList.h"
#include "foundation/Published.h"
#include "foundation/WorkInTurn.h"
#include "midi/ports/MIDIMessageListener.h"
#include "midi/ports/MidiDeviceBase.h"
#include "midi/ports/MidiDeviceDescriptor.h"
#include "midi/ports/MidiInputBase.h"
#include "midi/ports/MidiOutputBase.h"
#include "midi/ports/NoteHolders.h"
#include "midi/routing/MIDIAliasList.h"
#include "midi/routing/MidiLock.h"
#include "platform/lock.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

namespace Tr
{

class MIDIRoute;

// An entry in one of the MIDI manager's two tables: a port that is there, was there or is wanted. Its
// index stands for it during the whole run: entries neither move nor go. One that nobody needs any more
// has an empty name, until a port comes that is called as it was.
//
// Any thread may use the public part.
class MidiManagerDev
{
public:
    struct RouteTarget
    {
        MidiManagerDev* port;
        MIDIAlias* alias;               // the first of the port to which a route leads
        MIDIRoute* returning = nullptr; // the route, when it leads back to the peer that it comes from

        bool operator== (const RouteTarget&) const = default;
    };

    using RouteTargets = std::vector<RouteTarget>; // each port once

    // All that others read of an entry. It never changes: the manager replaces it whole, so who works
    // with one keeps its port alive.
    struct State
    {
        std::shared_ptr<const MidiDeviceDescriptor> descriptor; // never null
        std::shared_ptr<MidiDeviceBase> port;                   // null until it is needed
        bool present = false;                                   // the family lists it now
        MIDIAlias* primaryAlias = nullptr;
        MIDIAliasList aliases;     // all that stand for this port
        RouteTargets routeTargets; // the port's messages go on to these
        uint32_t lostTargets = 0;  // see below

        bool isOpen() const { return present && port != nullptr && port->isOpen(); }

        bool leadsTo (const MidiManagerDev& target) const;

        bool operator== (const State&) const = default;
    };

    MidiManagerDev (int position, std::unique_ptr<MidiDeviceDescriptor> descriptor);
    virtual ~MidiManagerDev() = default;

    MidiManagerDev (const MidiManagerDev&) = delete;
    MidiManagerDev& operator= (const MidiManagerDev&) = delete;

    virtual bool isInput() const = 0;

    std::shared_ptr<const State> getState() const { return state.get(); }

    std::shared_ptr<const MidiDeviceDescriptor> getDescriptor() const { return getState()->descriptor; }

    Tarv::BString displayName() const { return getDescriptor()->displayName(); }

    int32_t typeCode() const { return getDescriptor()->typeCode(); }

    bool isPresent() const { return getState()->present; }

    MIDIAlias* getPrimaryAlias() const { return getState()->primaryAlias; }

    // Whether somebody needs the port: an alias of it has an active requester.
    bool isRequested() const;

    const int index; // in the table of its direction

    // Whoever sets it reports the state of the port himself: the manager shows no text about it.
    std::atomic<bool> quiet{ false };

    // Messages of this port alone. Join with addByPriority.
    Tarv::ListenerList<MIDIMessageListener> portListeners;

    // Received or sent since the last report.
    std::atomic<int32_t> byteCount{ 0 };

protected:
    // The port is new in this entry.
    virtual void preparePort (MidiDeviceBase&) {}

    // The options as the settings keep them; see MidiManagerSettings.cpp.
    virtual Tarv::BString optionsText (bool wanted) const = 0;

    virtual void readOptions (const Tarv::BString&) {}

    virtual bool hasOwnOptions() const { return false; }

    virtual void resetOptions() {}

private:
    friend class MidiManager;

    // The pattern has two %s: for "INPUT" or "OUTPUT", and for the display name.
    Tarv::BString text (const char* pattern) const;

    // Publishes a changed copy of the state, when `change` (State&) changed anything.
    template <typename Function>
    bool changeState (Function&& change)
    {
        const auto old = state.get();
        auto next = std::make_shared<State> (*old);
        change (*next);
        if (*next == *old)
            return false;
        state.set (std::move (next));
        return true;
    }

    Tarv::Published<State> state;

    // Rises before the notes are ended that the port has left on at a target which it has lost. So whoever
    // sends to a target sees whether that still is one.
    std::atomic<uint32_t> lostTargets{ 0 };

    uint32_t preference GUARDED_BY (MidiLock::shared) = 0; // see MidiManager::preferPort

    // In the current refresh: its merge has seen the entry; it appeared, or became another port.
    bool seen GUARDED_BY (MidiLock::shared) = false;
    bool isNew GUARDED_BY (MidiLock::shared) = false;

    bool alerted GUARDED_BY (MidiLock::shared) = false;         // the user has seen pendingText
    bool pendingNotified GUARDED_BY (MidiLock::shared) = false; // listeners know that the port is pending
    Tarv::BString pendingText GUARDED_BY (MidiLock::shared);    // why the port is requested but not open

    uint32_t lastOpenAttempt GUARDED_BY (MidiLock::shared) = 0; // on the process clock; 0 for none
    bool retryLater GUARDED_BY (MidiLock::shared) = false;   // the last attempt was too short ago for another
    uint32_t openedTime GUARDED_BY (MidiLock::shared) = 0;   // on the process clock
    int quickLosses GUARDED_BY (MidiLock::shared) = 0;       // in a row, each soon after the port had opened
    bool openReported GUARDED_BY (MidiLock::shared) = false; // listeners know that the port is open

    // Opens and closes the port, outside the lock.
    Tarv::WorkInTurn work;

    std::atomic<bool> feedbackLogged{ false };
};

// An input, with the options that its port gets.
class MMDevIn : public MidiManagerDev
{
public:
    using MidiManagerDev::MidiManagerDev;

    bool isInput() const override { return true; }

    bool getPassClock() const { return passClock.load(); }

    bool getPassActiveSensing() const { return passActiveSensing.load(); }

    void setOptions (bool clock, bool activeSensing);

protected:
    void preparePort (MidiDeviceBase& port) override;
    Tarv::BString optionsText (bool wanted) const override;
    void readOptions (const Tarv::BString& text) override;

    bool hasOwnOptions() const override { return passActiveSensing || ! passClock; }

    void resetOptions() override { setOptions (true, false); }

private:
    std::atomic<bool> passClock{ true };
    std::atomic<bool> passActiveSensing{ false };
};

class MMDevOut : public MidiManagerDev
{
public:
    using MidiManagerDev::MidiManagerDev;

    bool isInput() const override { return false; }

protected:
    Tarv::BString optionsText (bool wanted) const override;

private:
    friend class MidiManager;

    // Held while the port sends, which calls nobody. Never taken while MidiLock is held.
    Mutex sending;
    NoteHolders holders GUARDED_BY (sending);    // of what sounds there, or farther on along its routes
    bool isClosing GUARDED_BY (sending) = false; // Nobody gets in any more.
};

} // namespace Tr
