#include "foundation/Clock.h"
#include "foundation/ErrorMessageCallback.h"
#include "midi/ports/MidiManager.h"
#include "midi/routing/MidiLock.h"

#include <algorithm>
#include <chrono>
#include <utility>

// How ports open and close as they are requested. What to do with an entry is decided under the lock and
// done without it, by one thread at a time, which then looks at the entry again.

namespace Tr
{

using Tarv::BString;

namespace
{

uint32_t now()
{
    return std::max (Tarv::millisecondsSinceStart(), 1u);
}

} // namespace

// --- What to do ---------------------------------------------------------------------------------------

void MidiManager::applyOpenStates()
{
    if (MidiLock::isHeldByThisThread())
    {
        MidiLock::afterwards ([this] { applyOpenStates(); });
        return;
    }

    {
        const MidiLock hold;
        if (refreshing)
            return; // The refresh does it at its end.
    }
    settleAll();

    bool nothingLeft = false;
    {
        const MidiLock hold;
        nothingLeft = retryTimerStarted && ! isAnyToRetry();
        if (nothingLeft)
        {
            retryTimerStarted = false;
            checkPendingTimer.stop();
        }
    }
    if (nothingLeft)
        callListListeners();
}

void MidiManager::settleAll()
{
    for (const auto isInput : { true, false })
        for (auto* entry : table (isInput).all())
            settle (*entry);
}

// Opens or closes the port of an entry until it is as the requests want it.
void MidiManager::settle (MidiManagerDev& entry)
{
    for (;;)
    {
        auto step = Step::nothing;
        {
            const MidiLock hold;
            if (! beginWork (entry))
                return;
            step = nextStep (entry);
            if (step == Step::nothing)
                entry.worker = {};
        }
        if (step == Step::nothing)
            return;

        if (step == Step::open)
            openPort (entry);
        else if (step == Step::report)
            portOpened (entry);
        else if (step == Step::close)
            closePort (entry);
        else if (const auto port = entry.getState()->port)
            shutPort (entry, *port);
        endWork (entry);
    }
}

MidiManager::Step MidiManager::nextStep (MidiManagerDev& entry)
{
    const auto state = entry.getState();
    const auto isOpen = state->port != nullptr && state->port->isOpen();
    const auto isRequested = entry.isRequested() && ! closeEverything;
    const auto isWanted = isRequested && state->present;
    entry.retryLater = false;

    if (std::exchange (entry.closeFirst, false) && isOpen)
    {
        entry.openReported = false;
        return Step::closeQuietly;
    }
    if (isOpen && isWanted)
        return entry.openReported ? Step::nothing : Step::report;
    if (! isWanted)
    {
        const auto isOpening = state->port != nullptr && state->port->isOpening();
        const auto hasMarks = entry.pendingNotified || entry.lastOpenAttempt != 0
                              || (! isRequested && (entry.alerted || ! entry.pendingText.isEmpty()));
        return isOpen || isOpening || hasMarks ? Step::close : Step::nothing;
    }
    if (stopped)
        return Step::nothing;

    const auto interval = static_cast<uint32_t> (checkPendingTimer.interval.load());
    if (entry.lastOpenAttempt != 0 && now() - entry.lastOpenAttempt < interval / 2)
    {
        entry.retryLater = true;
        startRetryTimer();
        return Step::nothing;
    }
    return Step::open;
}

// False when another thread, or this one further up, works on the entry: that one looks at it again.
bool MidiManager::beginWork (MidiManagerDev& entry)
{
    if (entry.worker != std::thread::id())
    {
        entry.workAgain = true;
        return false;
    }
    entry.workAgain = false;
    entry.worker = std::this_thread::get_id();
    return true;
}

void MidiManager::endWork (MidiManagerDev& entry)
{
    {
        const MidiLock hold;
        entry.worker = {};
    }
    const std::lock_guard hold (workLock);
    workEnded.notify_all();
}

// A delivery doesn't wait: the other thread may be closing the port that delivers.
void MidiManager::waitForOtherWorkers()
{
    if (MidiInputBase::isThreadDelivering())
        return;

    const auto isElsewhere = [] (const auto& entry)
    { return entry->worker != std::thread::id() && entry->worker != std::this_thread::get_id(); };
    std::unique_lock wait (workLock);
    workEnded.wait_for (wait, std::chrono::seconds (5),
                        [&]
                        {
                            const MidiLock hold;
                            return std::none_of (inputs.owned.begin(), inputs.owned.end(), isElsewhere)
                                   && std::none_of (outputs.owned.begin(), outputs.owned.end(), isElsewhere);
                        });
}

bool MidiManager::openDevice (int index, bool isInput)
{
    auto* entry = table (isInput).at (index);
    if (entry == nullptr)
    {
        const auto text = BString::format ("Internal error: MIDI %s device ID out of bounds: %d",
                                           isInput ? "INPUT" : "OUTPUT", index);
        controlListeners.callNewestFirst ([&] (ControlListener& listener)
                                          { listener.portAlert (-1, isInput, text); });
        return false;
    }
    return workNow (*entry, [&] { openPort (*entry); }) && entry->getState()->isOpen();
}

bool MidiManager::closeDevice (int index, bool isInput)
{
    auto* entry = table (isInput).at (index);
    if (entry != nullptr)
        workNow (*entry, [&] { closePort (*entry); });
    return entry != nullptr;
}

// Does it at once, unless somebody else works on the entry. Looks at the requests only when another
// thread wanted to.
template <typename Work>
bool MidiManager::workNow (MidiManagerDev& entry, Work&& work)
{
    {
        const MidiLock hold;
        if (! beginWork (entry))
            return false;
    }
    work();
    endWork (entry);

    bool again;
    {
        const MidiLock hold;
        again = entry.workAgain;
    }
    if (again)
        settle (entry);
    return true;
}

// --- Opening and closing one port ---------------------------------------------------------------------

std::shared_ptr<MidiDeviceBase> MidiManager::makePort (MidiManagerDev& entry)
{
    const auto state = entry.getState();
    if (state->port != nullptr || state->descriptor->factory == nullptr)
        return state->port;

    std::shared_ptr<MidiDeviceBase> port = state->descriptor->factory->createPort (*state->descriptor);
    if (port == nullptr || port->isInput() != entry.isInput())
        return nullptr;

    if (entry.isInput())
        static_cast<MidiInputBase&> (*port).dataListener = this;
    setDevice (entry, port);
    return port;
}

bool MidiManager::openPort (MidiManagerDev& entry)
{
    const auto isInput = entry.isInput();
    std::shared_ptr<MidiDeviceBase> port;
    {
        const MidiLock hold;
        entry.lastOpenAttempt = now();
        if (! stopped && entry.isPresent())
            port = makePort (entry);
        if (port != nullptr)
        {
            entry.pendingText.clear();
            entry.openReported = port->isOpen() && entry.openReported;
            entry.isInOpenCall = true;
        }
    }

    if (port != nullptr)
    {
        controlListeners.callNewestFirst ([&] (ControlListener& listener)
                                          { listener.portOpening (entry.index, isInput); });
        port->open();
        bool isOpen;
        {
            const MidiLock hold;
            entry.isInOpenCall = false;
            isOpen = port->isOpen(); // An opening that takes its time may have ended by now.
        }
        if (! stillHas (entry, port))
            return false;
        if (isOpen)
        {
            portOpened (entry);
            return true;
        }
    }

    bool isNews;
    {
        const MidiLock hold;
        isNews = ! std::exchange (entry.pendingNotified, true);
        entry.lastOpenAttempt = now(); // The attempt may have taken longer than the time between two.
        if (stopped)
            entry.pendingText.clear();
        else
        {
            entry.pendingText =
                entry.text (port != nullptr ? "MIDI %s '%s' cannot be opened. It is set to 'pending'."
                                            : "MIDI %s '%s' does not exist. It is set to 'pending'.");
            entry.retryLater = true;
            startRetryTimer();
            startNotifyTimer (isInput);
        }
    }
    if (isNews)
        controlListeners.callNewestFirst ([&] (ControlListener& listener)
                                          { listener.portStateChanged (entry.index, isInput); });
    return false;
}

// While a port was being opened, a refresh may have given it to another entry or given it up.
bool MidiManager::stillHas (MidiManagerDev& entry, const std::shared_ptr<MidiDeviceBase>& port)
{
    if (entry.getState()->port == port)
        return true;

    if (auto* owner = port->getEntry())
        settle (*owner);
    else
        port->close();
    return false;
}

// Comes for every port that opened. Openings that the manager still waits for are reported by the thread that
// does it.
void MidiManager::opened (MidiDeviceBase& port)
{
    auto* entry = port.getEntry();
    if (entry == nullptr)
        return;
    {
        const MidiLock hold;
        if (entry->isInOpenCall)
            return;
    }
    workNow (*entry,
             [&]
             {
                 if (port.isOpen())
                     portOpened (*entry);
             });
}

void MidiManager::portOpened (MidiManagerDev& entry)
{
    const auto isInput = entry.isInput();
    bool wasAlerted;
    {
        const MidiLock hold;
        if (std::exchange (entry.openReported, true))
            return;
        wasAlerted = std::exchange (entry.alerted, false);
        entry.pendingNotified = false;
        entry.pendingText.clear();
        entry.retryLater = false;
    }
    if (! isInput)
        endNotes (entry, NoteHolders::nobody); // owed since it went

    if (wasAlerted && ! entry.quiet)
    {
        const auto text = entry.text ("MIDI %s '%s' now successfully opened.");
        showText (entry, text);
        controlListeners.callNewestFirst ([&] (ControlListener& listener)
                                          { listener.portLog (entry.index, isInput, text); });
    }
    const auto text = entry.text ("Opened MIDI %s '%s'");
    controlListeners.callNewestFirst (
        [&] (ControlListener& listener)
        {
            listener.portLog (entry.index, isInput, text);
            listener.portOpened (entry.index, isInput);
            listener.portStateChanged (entry.index, isInput);
        });
}

// What sounds at an output ends first: nobody can end it any more once the port is closed.
void MidiManager::shutPort (MidiManagerDev& entry, MidiDeviceBase& port)
{
    if (entry.isInput())
    {
        port.close();
        return;
    }
    auto& output = static_cast<MMDevOut&> (entry);
    if (entry.isPresent())
        endAllNotes (output);
    lockOut (output, static_cast<MidiOutputBase&> (port));
    port.close();
    const std::lock_guard hold (output.sending);
    output.isClosing = false;
}

void MidiManager::closePort (MidiManagerDev& entry)
{
    const auto isInput = entry.isInput();
    const auto port = entry.getState()->port;
    bool wasPending;
    {
        const MidiLock hold;
        wasPending = std::exchange (entry.pendingNotified, false);
        entry.openReported = false;
        entry.lastOpenAttempt = 0;
        if (closeEverything || ! entry.isRequested()) // else it is only missing, as the user knows
        {
            entry.alerted = false;
            entry.pendingText.clear();
        }
    }

    if (port != nullptr && port->isOpen())
    {
        controlListeners.callNewestFirst ([&] (ControlListener& listener)
                                          { listener.portClosing (entry.index, isInput); });
        shutPort (entry, *port);
        const auto text = entry.text ("Closed MIDI %s '%s'");
        controlListeners.callNewestFirst (
            [&] (ControlListener& listener)
            {
                listener.portLog (entry.index, isInput, text);
                listener.portClosed (entry.index, isInput);
                listener.portStateChanged (entry.index, isInput);
            });
        return;
    }

    if (port != nullptr)
        port->close(); // It may be opening.
    if (wasPending)
        controlListeners.callNewestFirst ([&] (ControlListener& listener)
                                          { listener.portStateChanged (entry.index, isInput); });
}

} // namespace Tr
