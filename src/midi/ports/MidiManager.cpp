#include "midi/ports/MidiManager.h"

#include "foundation/BTimerManager.h"
#include "foundation/ErrorMessageCallback.h"
#include "foundation/Singleton.h"
#include "midi/ports/TypeCodes.h"
#include "midi/routing/MIDIAliasManager.h"
#include "midi/routing/MidiLock.h"

#include <algorithm>
#include <utility>

namespace Tr
{

using Tarv::BString;

namespace
{

constinit Tarv::Singleton<MidiManager> theManager{ "MidiManager" };

// Never deleted, because initializers may leave after the static objects have been destroyed.
Tarv::ListenerList<MidiManagerInitializer>& initializers()
{
    static auto& registry = *new Tarv::ListenerList<MidiManagerInitializer>;
    return registry;
}

void callInitializers (void (MidiManagerInitializer::*operation)())
{
    initializers().callNewestFirst ([&] (MidiManagerInitializer& initializer)
                                    { (initializer.*operation)(); });
}

} // namespace

MidiManager* MidiManager::instance()
{
    if (auto* existing = getExisting())
        return existing;

    MIDIRouter::instance(); // created before the manager, so that the router is deleted after it
    auto* manager = theManager.get();
    manager->announce();
    return manager;
}

MidiManager* MidiManager::getExisting()
{
    return theManager.getExisting();
}

void MidiManager::registerInitializer (MidiManagerInitializer* initializer)
{
    initializers().add (initializer);
}

void MidiManager::removeInitializer (MidiManagerInitializer* initializer)
{
    initializers().remove (initializer);
}

MidiManager::MidiManager() :
    refreshTimer (threadName, this, 20, false, "Async MIDI device list refresh"),
    slowRefreshTimer (threadName, this, 500, false, "Async MIDI device list refresh"),
    checkPendingTimer (threadName, this, 10000, false, "checkPendingExistingTimer"),
    notifyPendingTimer (threadName, this, 2000, false, "notifyPendingDevicesTimer"),
    byteCountTimer (threadName, this, 15 * 60 * 1000, true, "MIDI byte counters"),
    openTimer (threadName, this, 1, false, "Open MIDI ports"),
    feedbackTimer (threadName, this, 1, false, "MIDI feedback")
{
}

// Runs once, as soon as the objects that are called here can find the manager.
void MidiManager::announce()
{
    if (announced.exchange (true))
        return;

    callInitializers (&MidiManagerInitializer::onManagerCreated);
    MIDIAliasManager::instance()->setPortTables (this);
    MIDIRouter::instance()->addListener (this);
    Tarv::AppEvents::getInstance()->addListener (this);
    callInitializers (&MidiManagerInitializer::onManagerReady);
}

MidiManager::~MidiManager()
{
    theManager.deleted (this);
    for (auto* timer : { &refreshTimer, &slowRefreshTimer, &checkPendingTimer, &notifyPendingTimer,
                         &byteCountTimer, &openTimer, &feedbackTimer })
        timer->stopAndWait();

    callInitializers (&MidiManagerInitializer::onShutdown);
    stopped = true;
    if (byteCountTimer.interval != 1)
        logByteCounters();

    if (auto* events = Tarv::AppEvents::getExisting())
        events->removeListener (this);
    if (auto* router = MIDIRouter::getExisting())
        router->removeListener (this);
    if (auto* aliases = MIDIAliasManager::getExisting())
    {
        aliases->setPortTables (nullptr);
        for (int i = 0; auto* alias = aliases->getAlias (i); ++i)
            alias->bindToPort (nullptr, -1, 0);
    }

    const MidiLock hold;
    for (auto& entry : inputs.owned)
        if (const auto port = entry->getState()->port)
            // The port must not deliver messages any more, because the listeners that would get them may be
            // gone.
            static_cast<MidiInputBase&> (*port).dataListener = nullptr;
    for (auto* entries : { &inputs, &outputs })
        for (auto& entry : entries->owned)
            setDevice (*entry, nullptr);
    for (auto& family : families)
        family->listener = nullptr;
}

void MidiManager::setStopped (bool stop, bool closeAll)
{
    const auto wasStopped = stopped.load();
    if (stop == wasStopped && ! (stop && closeAll))
        return;

    if (! stop)
    {
        callInitializers (&MidiManagerInitializer::onBeforeStart);
        {
            const MidiLock hold;
            closeEverything = false;
            for (auto* entries : { &inputs, &outputs })
                for (auto& entry : entries->owned)
                    entry->lastOpenAttempt = {};
        }
        stopped = false;
        callInitializers (&MidiManagerInitializer::onStart);
        refreshDeviceList();
        Tarv::logInfo ("MIDIManager started.");
        callInitializers (&MidiManagerInitializer::onStarted);
        if (byteCountTimer.interval != 1)
            byteCountTimer.start();
        return;
    }

    stopped = true;
    {
        const MidiLock hold;
        closeEverything = closeAll;
        retryTimerStarted = false;
        checkPendingTimer.stop();
        refreshTimer.stop();
    }
    if (byteCountTimer.interval != 1)
    {
        byteCountTimer.stop();
        logByteCounters();
    }
    endAllNotes();
    if (closeAll)
        for (const auto isInput : { true, false })
            for (auto* entry : table (isInput).all())
                settleAndWait (*entry);
    if (! wasStopped)
    {
        Tarv::logInfo ("MIDIManager stopped.");
        callInitializers (&MidiManagerInitializer::onStopped);
    }
}

void MidiManager::onTimer (Tarv::BTimer* timer)
{
    if (timer == &refreshTimer || timer == &slowRefreshTimer)
        refreshDeviceList();
    else if (timer == &checkPendingTimer)
        retryPendingPorts();
    else if (timer == &notifyPendingTimer)
        notifyPendingPorts();
    else if (timer == &openTimer)
        applyOpenStates();
    else if (timer == &feedbackTimer)
        MIDIRouter::instance()->restOverloadedRoutes();
    else if (timer == &byteCountTimer)
        logByteCounters();
}

// --- Families -----------------------------------------------------------------------------------------

void MidiManager::addFactory (MidiDeviceFactory* family)
{
    const MidiLock hold;
    if (std::find (families.begin(), families.end(), family) != families.end())
        return;

    families.push_back (family);
    family->listener = this;
    refreshedOnce = false;
}

// Waits until no thread closes or uses a port of the family. So don't call this from a delivery, under a
// lock, or while you hold a pointer to such a port.
void MidiManager::removeFactory (MidiDeviceFactory* family, bool notify)
{
    // Don't ask the family for its type code, because it may be partly destroyed.
    std::vector<MidiManagerDev*> left;
    {
        const MidiLock hold;
        if (std::erase (families, family) == 0)
            return;
        if (auto* aliases = MIDIAliasManager::getExisting())
            aliases->setBound (false);

        for (auto* entries : { &inputs, &outputs })
            for (auto& entry : entries->owned)
                if (entry->getDescriptor()->factory == family)
                {
                    entry->changeState ([] (MidiManagerDev::State& state) { state.present = false; });
                    left.push_back (entry.get());
                }
    }

    for (auto* entry : left)
        settleAndWait (*entry);
    {
        const MidiLock hold;
        for (auto* entry : left)
        {
            setDevice (*entry, nullptr);
            auto orphan = entry->getDescriptor()->clone();
            orphan->factory = nullptr;
            entry->changeState ([&] (MidiManagerDev::State& state)
                                { state.descriptor = std::move (orphan); });
        }
    }
    retiredPorts.waitForPortsOf (*family);
    family->listener = nullptr;
    if (notify && ! left.empty())
        callListListeners();
}

MidiDeviceFactory* MidiManager::findFactory (int32_t typeCode) const
{
    const MidiLock hold;
    const auto found = std::find_if (families.rbegin(), families.rend(),
                                     [&] (const auto* family) { return family->typeCode() == typeCode; });
    return found == families.rend() ? nullptr : *found;
}

// --- Entries ------------------------------------------------------------------------------------------

MidiManagerDev* MidiManager::Table::at (int index) const
{
    const auto all = entries.get();
    return index >= 0 && index < static_cast<int> (all->size()) ? (*all)[static_cast<size_t> (index)]
                                                                : nullptr;
}

MidiManagerDev& MidiManager::addEntry (bool isInput, std::unique_ptr<MidiDeviceDescriptor> descriptor)
{
    auto& entries = table (isInput);
    const auto name = descriptor->displayName();
    MidiManagerDev* added = nullptr;
    if (const auto known = entries.emptied.find (name); known != entries.emptied.end())
    {
        added = known->second;
        entries.emptied.erase (known);
        added->changeState ([&] (MidiManagerDev::State& state)
                            { state.descriptor = std::move (descriptor); });
    }
    else
    {
        const auto index = static_cast<int> (entries.owned.size());
        if (isInput)
            entries.owned.push_back (std::make_unique<MMDevIn> (index, std::move (descriptor)));
        else
            entries.owned.push_back (std::make_unique<MMDevOut> (index, std::move (descriptor)));
        added = entries.owned.back().get();

        auto next = std::make_shared<Table::Entries> (*entries.entries.get());
        next->push_back (added);
        entries.entries.set (std::move (next));
    }
    entries.byName.emplace (name.trim(), added);
    MIDIAliasManager::instance()->setBound (false);
    return *added;
}

int MidiManager::countDevices (bool isInput) const
{
    return static_cast<int> (table (isInput).entries.get()->size());
}

MidiManagerDev* MidiManager::getDevice (int index, bool isInput)
{
    refreshIfNeeded();
    auto* entry = table (isInput).at (index);
    return entry == nullptr || entry->getDescriptor()->name.isEmpty() ? nullptr : entry;
}

int MidiManager::findDeviceIndex (const BString& displayName, bool isInput, int32_t typeCode) const
{
    const MidiLock hold;
    const auto* found = table (isInput).findNamed (
        displayName, [&] (const MidiManagerDev& entry)
        { return entry.displayName() == displayName && (typeCode == 0 || entry.typeCode() == typeCode); });
    return found == nullptr ? -1 : found->index;
}

int MidiManager::findAgain (std::atomic<int>& lastIndex, bool isInput,
                            const std::function<bool (const MidiManagerDev&)>& isMeant)
{
    const auto isAt = [&] (int index)
    {
        const auto* entry = getDevice (index, isInput);
        return entry != nullptr && isMeant (*entry);
    };
    auto index = lastIndex.load();
    if (! isAt (index))
        for (index = countDevices (isInput) - 1; index >= 0 && ! isAt (index);)
            --index;
    lastIndex = index;
    return index;
}

int MidiManager::findOrAddInput (const BString& displayName, int32_t typeCode, bool add)
{
    return findOrAdd (true, displayName, typeCode, add);
}

int MidiManager::findOrAddOutput (const BString& displayName, int32_t typeCode, bool add)
{
    return findOrAdd (false, displayName, typeCode, add);
}

int MidiManager::findOrAdd (bool isInput, const BString& displayName, int32_t typeCode, bool add)
{
    if (displayName.isEmpty())
        return -1;

    const auto isOfFamily = [&] (const MidiManagerDev& entry)
    {
        const auto code = entry.typeCode();
        return typeCode == 0 || code == 0 || code == typeCode;
    };

    int index = -1;
    {
        const MidiLock hold;
        if (const auto* found = table (isInput).findNamed (displayName, isOfFamily))
            return found->index;
        const auto entries = table (isInput).entries.get();
        const auto isRenamed = [&] (const MidiManagerDev* entry)
        {
            const auto state = entry->getState();
            return state->port != nullptr && state->descriptor->typeCode() == TypeCode::ZMID
                   && isOfFamily (*entry) && state->port->displayName().equals (displayName, true);
        };
        const auto found = std::find_if (entries->rbegin(), entries->rend(), isRenamed);
        if (found != entries->rend())
            return (*found)->index;
        if (! add)
            return -1;

        auto* const family = typeCode == 0 ? nullptr : findFactory (typeCode);
        index = addEntry (isInput, std::make_unique<MidiDeviceDescriptor> (family, isInput, -1, displayName))
                    .index;
    }
    MIDIAliasManager::instance()->syncWithPorts();
    updateAllAliases();
    callListListeners();
    return index;
}

int MidiManager::findPartnerPort (int index, bool isInput)
{
    const auto* entry = getDevice (index, isInput);
    if (entry == nullptr)
        return -1;

    const auto descriptor = entry->getDescriptor();
    const auto others = table (! isInput).entries.get();
    const auto found = std::find_if (others->begin(), others->end(),
                                     [&] (const MidiManagerDev* other)
                                     { return descriptor->matches (other->getDescriptor().get(), true); });
    return found == others->end() ? -1 : (*found)->index;
}

// --- Listeners ----------------------------------------------------------------------------------------

void MidiManager::addMessageListener (MIDIMessageListener* listener)
{
    messageListeners.addByPriority (listener, listener->priority());
}

void MidiManager::addOutputListener (MIDIMessageListener* listener)
{
    outputListeners.addByPriority (listener, listener->priority());
}

void MidiManager::callListListeners()
{
    listListeners.callNewestFirst ([] (MidiDeviceListListener& listener) { listener.listChanged(); });
}

} // namespace Tr
