#include "foundation/BTimerManager.h"
#include "foundation/Clock.h"
#include "foundation/ErrorMessageCallback.h"
#include "midi/ports/IgnoringCase.h"
#include "midi/ports/MidiManager.h"
#include "midi/ports/PortNames.h"
#include "midi/ports/TypeCodes.h"
#include "midi/routing/MIDIAliasManager.h"
#include "midi/routing/MidiLock.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <set>
#include <thread>
#include <utility>

// How the tables of ports follow the families.

namespace Tr
{

using Tarv::BString;

namespace
{

constexpr int mostPasses = 20;
constexpr int mostRequests = 10; // while one refresh runs

using Names = std::set<BString, IgnoringCase>;

void logNames (const char* pattern, const Names& names)
{
    BString joined;
    for (const auto& name : names)
        joined += joined.isEmpty() ? name : "," + name;
    if (! names.empty())
        Tarv::logInfo (pattern, joined.c_str());
}

// The names under which the system's port list shows the virtual ports of the other direction: what we
// write to one side of a virtual port, another program reads from the other.
std::set<BString> ownPortNames (MidiDeviceFactory* virtualPorts, bool isInput)
{
    if (virtualPorts == nullptr)
        return {};
    Tarv::BStringList names;
    virtualPorts->nativeNames (! isInput, names);
    return { names.list.begin(), names.list.end() };
}

bool isAmong (const std::set<BString>& ownPorts, const MidiDeviceDescriptor& descriptor)
{
    return ownPorts.contains (stripNumberPrefix (descriptor.displayName()));
}

} // namespace

// What one call finds out, over all of its passes.
struct MidiManager::RefreshCall
{
    struct Difference
    {
        int index;
        bool isInput;
        bool discovered;
    };

    bool force = false;
    bool changed = false;
    std::vector<Difference> differences;
    std::array<Names, 2> discovered; // outputs, inputs
    std::array<Names, 2> vanished;
};

void MidiManager::refreshIfNeeded()
{
    // A refresh calls listeners, which must not happen inside the lock.
    if (! stopped && ! refreshedOnce && ! MidiLock::isHeldByThisThread())
        refreshDeviceList (true);
}

void MidiManager::scheduleRefresh (int delayMs)
{
    if (stopped)
        return;

    if (delayMs > 50)
    {
        slowRefreshTimer.interval = delayMs;
        slowRefreshTimer.start();
    }
    else if (delayMs == 0 && Tarv::BTimerManager::exists ({})
             && Tarv::BTimerManager::get ({})->isCurrentThread())
        refreshDeviceList (true);
    else
    {
        refreshTimer.firstDelay = delayMs;
        refreshTimer.start();
    }
}

bool MidiManager::refreshDeviceList (bool force)
{
    if (stopped)
        return false;

    RefreshCall call;
    call.changed = ! refreshedOnce.exchange (true);
    call.force = force || call.changed;
    if (! beginRefresh (call.force))
    {
        std::this_thread::sleep_for (std::chrono::milliseconds (5));
        return false;
    }

    auto* aliases = MIDIAliasManager::instance();
    aliases->beginUpdate();
    bool askedAgain = true;
    for (int pass = 0; pass < mostPasses && askedAgain; ++pass)
    {
        {
            const MidiLock hold;
            refreshAgain = 0;
            call.force |= std::exchange (forceAgain, false);
            hideOwnPorts (call);
            mergeFamilies (call);
            findDifferences (call, false);
            findDifferences (call, true);
        }
        if (logPortChanges)
            logDifferences (call);
        if (call.changed)
        {
            aliases->syncWithPorts();
            {
                const MidiLock hold;
                bindAliases();
                updateRouteTargets();
            }
            callListListeners();
            notifyDiff (call);
        }
        const MidiLock hold;
        askedAgain = refreshAgain > 0;
    }
    aliases->endUpdate();

    {
        const MidiLock hold;
        refreshing = false;
    }
    if (askedAgain)
        scheduleRefresh (20);
    applyOpenStates();
    return call.changed;
}

// False while another call runs, also one further up on this thread: that one makes another pass.
bool MidiManager::beginRefresh (bool force)
{
    const MidiLock hold;
    if (! refreshing)
        return refreshing = true;

    forceAgain |= force;
    if (++refreshAgain > mostRequests)
        refreshing = false; // The running call seems to hang: the next one runs by itself.
    return false;
}

// The system lists our own virtual ports too. Opened there they would close a feedback loop.
void MidiManager::hideOwnPorts (RefreshCall& call)
{
    auto* virtualPorts = findFactory (TypeCode::ZMID);
    if (virtualPorts == nullptr)
        return;

    if (! call.force && virtualPorts->hasChanged())
        if (auto* systemPorts = findFactory (TypeCode::MIDI))
            systemPorts->markChanged();

    for (const auto isInput : { false, true })
    {
        const auto ownPorts = ownPortNames (virtualPorts, isInput);
        for (auto& entry : table (isInput).owned)
            if (entry->isPresent() && entry->typeCode() == TypeCode::MIDI
                && isAmong (ownPorts, *entry->getDescriptor()))
            {
                entry->changeState ([] (MidiManagerDev::State& state) { state.present = false; });
                call.changed = true;
            }
    }
}

void MidiManager::mergeFamilies (RefreshCall& call)
{
    for (auto& family : families)
    {
        const auto outputCount = family.factory->count (false);
        const auto inputCount = family.factory->count (true);
        const auto otherCount = outputCount != family.outputs || inputCount != family.inputs;
        family.outputs = outputCount;
        family.inputs = inputCount;
        call.changed |= otherCount;

        if (family.factory->takeChanged() || otherCount || call.force)
        {
            MidiDeviceFactory::Descriptors inputPorts, outputPorts;
            call.changed |= mergeFactoryPorts (*family.factory, true, inputPorts);
            call.changed |= mergeFactoryPorts (*family.factory, false, outputPorts);
            if (call.force || call.changed)
                family.factory->updateAutoAliases (inputPorts, outputPorts);
            continue;
        }

        for (auto* entries : { &inputs, &outputs })
            for (auto& entry : entries->owned)
                if (entry->getDescriptor()->factory == family.factory)
                {
                    entry->seen = entry->isPresent();
                    entry->isNew = false;
                }
    }
}

// Brings the entries of one family and direction in line with its ports. Returns whether anything changed.
bool MidiManager::mergeFactoryPorts (MidiDeviceFactory& family, bool isInput,
                                     MidiDeviceFactory::Descriptors& ports)
{
    struct Transfer
    {
        MidiManagerDev* target;
        std::shared_ptr<MidiDeviceBase> port;
    };

    bool changed = false;
    std::vector<Transfer> transfers; // ports that go to another entry, after all are merged
    auto& entries = table (isInput).owned;
    for (auto& entry : entries)
        if (entry->typeCode() == family.typeCode())
            entry->seen = entry->isNew = false;

    family.descriptors (isInput, ports);
    const auto ownPorts = family.typeCode() == TypeCode::MIDI
                              ? ownPortNames (findFactory (TypeCode::ZMID), isInput)
                              : std::set<BString>();
    for (int i = ports.size() - 1; i >= 0; --i)
        if (ports[i] == nullptr || isAmong (ownPorts, *ports[i]))
            ports.removeAt (i);

    for (const auto* port : ports)
    {
        auto* chosen = table (isInput).at (findDeviceIndex (port->displayName(), isInput));
        const auto known = std::find_if (entries.rbegin(), entries.rend(),
                                         [&] (const auto& entry)
                                         { return port->isSamePort (entry->getDescriptor().get()); });
        auto* same = known == entries.rend() ? nullptr : known->get();

        // The name may belong to a port of another family, or have belonged to one that has gone.
        if (chosen != nullptr && chosen->typeCode() != family.typeCode())
        {
            if (same != nullptr)
                chosen = same;
            else if (chosen->isPresent())
                chosen = nullptr;
            else
                updateDescriptor (*chosen, *port);
        }
        if (chosen == nullptr)
        {
            chosen = &appendEntry (isInput, port->clone());
            changed = true;
        }

        chosen->seen = true;
        if (! chosen->isPresent())
        {
            chosen->changeState ([] (MidiManagerDev::State& state) { state.present = true; });
            chosen->isNew = true;
            chosen->lastOpenAttempt = 0;
            changed = true;
        }

        if (same == nullptr && ! port->isSamePort (chosen->getDescriptor().get()))
        {
            // Another device has this name now.
            if (chosen->getState()->isOpen())
            {
                chosen->isNew = true;
                chosen->lastOpenAttempt = 0;
            }
            setDevice (*chosen, nullptr);
            changed = true;
        }
        else if (same != nullptr && same != chosen)
        {
            // The device has another name now, and takes its port object along.
            transfers.push_back ({ chosen, takePort (*same) });
            auto forgotten = same->getDescriptor()->clone();
            forgotten->interfaceId.clear();
            forgotten->portId.clear();
            same->changeState ([&] (MidiManagerDev::State& state)
                               { state.descriptor = std::move (forgotten); });
            changed = true;
        }
        updateDescriptor (*chosen, *port);

        // Without identifiers nobody knows whether the open port is still the one that is listed.
        if (changed && port->interfaceId.isEmpty() && port->portId.isEmpty() && chosen->getState()->isOpen())
        {
            chosen->closeFirst = true;
            chosen->lastOpenAttempt = 0;
        }
    }

    for (auto& transfer : transfers)
    {
        if (transfer.port == nullptr)
            continue;
        transfer.target->closeFirst = transfer.port->isOpen() && ! transfer.target->getState()->isOpen();
        setDevice (*transfer.target, std::move (transfer.port));
    }
    return changed;
}

void MidiManager::findDifferences (RefreshCall& call, bool isInput)
{
    const auto& entries = table (isInput).owned;
    for (const auto& entry : entries)
    {
        const auto name = entry->displayName();
        if (name.isEmpty())
            continue;

        const auto vanished = entry->isPresent() && ! entry->seen;
        if (vanished)
        {
            call.vanished[isInput].insert (name);
            call.differences.push_back ({ entry->index, isInput, false });
            call.changed = true;
            entry->changeState ([] (MidiManagerDev::State& state) { state.present = false; });
        }
        if (entry->isPresent())
        {
            if (entry->isNew)
            {
                call.discovered[isInput].insert (name);
                call.differences.push_back ({ entry->index, isInput, true });
            }
            continue;
        }

        const auto* family = entry->getDescriptor()->factory;
        if (std::any_of (entries.begin(), entries.end(),
                         [&] (const auto& other)
                         {
                             return other->isPresent() && other->getDescriptor()->factory != family
                                    && other->displayName().equals (name, true);
                         }))
        {
            clearEntry (*entry); // Its aliases mean the other port from now on.
            call.changed = true;
        }
        else if (entry->isRequested() && (vanished || entry->pendingText.isEmpty()))
        {
            entry->pendingText =
                entry->text (vanished ? "MIDI %s '%s' unplugged. It is set to 'pending'."
                                      : "MIDI %s '%s' does not exist. It is set to 'pending'.");
            startNotifyTimer (isInput);
        }
    }
}

void MidiManager::logDifferences (const RefreshCall& call) const
{
    logNames ("Discovered MIDI INPUT : %s", call.discovered[true]);
    logNames ("Discovered MIDI OUTPUT: %s", call.discovered[false]);
    logNames ("Vanished MIDI INPUT   : %s", call.vanished[true]);
    logNames ("Vanished MIDI OUTPUT  : %s", call.vanished[false]);
}

void MidiManager::notifyDiff (const RefreshCall& call)
{
    for (const auto& [index, isInput, discovered] : call.differences)
    {
        controlListeners.callNewestFirst ([&] (MidiManagerDeviceControlListener& listener)
                                          { listener.portStateChanged (index, isInput); });
        discoveryListeners.callNewestFirst (
            [&] (DiscoveryListener& listener)
            {
                if (discovered)
                    listener.portDiscovered (*this, index, isInput);
                else
                    listener.portVanished (*this, index, isInput);
            });
    }
}

// --- Changes of one entry -----------------------------------------------------------------------------

void MidiManager::updateDescriptor (MidiManagerDev& entry, const MidiDeviceDescriptor& descriptor)
{
    const auto now = entry.getState();
    if (! now->descriptor->equals (&descriptor))
        entry.changeState ([&] (MidiManagerDev::State& state) { state.descriptor = descriptor.clone(); });

    if (now->port == nullptr)
        return;
    const auto ofPort = now->port->getDescriptor();
    if (ofPort->typeCode() != descriptor.typeCode())
        setDevice (entry, nullptr);
    else if (! ofPort->equals (&descriptor))
        now->port->setDescriptor (descriptor.clone());
}

std::shared_ptr<MidiDeviceBase> MidiManager::takePort (MidiManagerDev& entry)
{
    auto port = entry.getState()->port;
    if (port != nullptr)
    {
        port->setEntry (nullptr);
        entry.openReported = false;
        entry.changeState ([] (MidiManagerDev::State& state) { state.port = nullptr; });
    }
    return port;
}

// The old port is closed and deleted when the lock is left.
void MidiManager::setDevice (MidiManagerDev& entry, std::shared_ptr<MidiDeviceBase> port)
{
    if (auto old = takePort (entry))
    {
        if (old->isInput())
            static_cast<MidiInputBase&> (*old).dataListener = nullptr;
        MidiLock::afterwards ([this, old] { retiredPorts.add (old); });
    }
    if (port == nullptr)
        return;

    port->setEntry (&entry);
    entry.preparePort (*port);
    entry.changeState ([&] (MidiManagerDev::State& state) { state.port = port; });
    updateDescriptor (entry, *entry.getDescriptor());
}

void MidiManager::clearEntry (MidiManagerDev& entry)
{
    setDevice (entry, nullptr);
    entry.changeState (
        [&] (MidiManagerDev::State& state)
        {
            auto empty = std::make_shared<MidiDeviceDescriptor>();
            empty->isInput = entry.isInput();
            state = {};
            state.descriptor = std::move (empty);
        });
    entry.alerted = entry.pendingNotified = false;
    entry.pendingText.clear();
}

} // namespace Tr
