#include "foundation/ErrorMessageCallback.h"
#include "midi/ports/MidiManager.h"

// The way of every message. It takes no lock of the manager and allocates nothing for a short message:
// each port entry on the way gives out one record with all that is needed.

namespace Tr
{

namespace
{

constexpr int deepestNesting = 64;

// Messages that this thread is sending now, one inside the other.
thread_local int nesting = 0;

class Nesting
{
public:
    Nesting() { ++nesting; }

    ~Nesting() { --nesting; }

    Nesting (const Nesting&) = delete;
    Nesting& operator= (const Nesting&) = delete;

    bool isTooDeep() const { return nesting > deepestNesting; }
};

bool isTaken (const Tarv::ListenerList<MIDIMessageListener>& listeners, MIDIAlias* alias,
              MIDIMessage& message)
{
    return ! listeners.callOldestFirst (
        [&] (MIDIMessageListener& listener)
        {
            bool goOn = true;
            listener.receive (alias, message, goOn);
            return goOn;
        });
}

} // namespace

void MidiManager::dataReceived (MidiInputBase& input, MIDIMessage& message)
{
    if (stopped)
        return;

    auto* entry = input.getEntry();
    const auto state = entry == nullptr ? nullptr : entry->getState();
    auto* alias = state == nullptr ? nullptr : state->primaryAlias;
    if (message.source == nullptr)
        message.source = alias;

    bool goOn = true;
    const auto call = [&] (MIDIMessageListener& listener) { listener.receive (alias, message, goOn); };
    messageListeners.callOldestFirst (call);
    if (entry == nullptr)
        return;

    entry->byteCount.fetch_add (message.length, std::memory_order_relaxed);
    entry->portListeners.callOldestFirst (call);
    if (goOn)
        forward (*state, message);
}

bool MidiManager::forward (const MidiManagerDev::State& state, MIDIMessage& message)
{
    if (! sendToAliases (state.routeTargets, message))
        return false;
    routeActivityListeners.callNewestFirst ([&] (RouteActivityListener& listener)
                                            { listener.messageRouted (state.routeTargets); });
    return true;
}

bool MidiManager::sendToAliases (const MIDIAliasList& aliases, MIDIMessage& message)
{
    bool sent = false;
    for (auto* alias : aliases)
        sent |= sendToAlias (alias, message);
    return sent;
}

bool MidiManager::sendToAlias (MIDIAlias* alias, MIDIMessage& message)
{
    auto* entry = alias == nullptr || stopped ? nullptr : alias->getPort();
    if (entry == nullptr)
        return false;

    const Nesting level;
    if (level.isTooDeep())
    {
        if (! entry->feedbackLogged.exchange (true))
            Tarv::logError ("%s: MIDI feedback (data lost)", entry->displayName().c_str());
        return false;
    }

    if (message.source == nullptr)
        message.source = alias;
    if (! alias->isInput())
        return sendToOutput (*entry, alias, message);

    const auto state = entry->getState();
    return state->isOpen() && static_cast<MidiInputBase&> (*state->port).inject (message) >= message.length;
}

// A closed port still forwards along its routes.
bool MidiManager::sendToOutput (MidiManagerDev& entry, MIDIAlias* alias, MIDIMessage& message)
{
    const auto state = entry.getState();
    bool sent = false;
    if (state->isOpen())
    {
        if (isTaken (outputListeners, alias, message) || isTaken (entry.portListeners, alias, message))
            return true;
        sent = static_cast<MidiOutputBase&> (*state->port).send (message);
        if (sent)
        {
            entry.byteCount.fetch_add (message.length, std::memory_order_relaxed);
            entry.heldNotes.followMessage (message.data, message.length);
        }
    }
    return forward (*state, message) || sent;
}

bool MidiManager::sendToAllOutputs (MIDIMessage& message)
{
    if (stopped)
        return false;

    bool sent = false;
    const auto all = outputs.entries.get();
    for (auto* entry : *all)
        sent |= sendToOutput (*entry, entry->getPrimaryAlias(), message);
    return sent;
}

void MidiManager::logByteCounters()
{
    for (const auto isInput : { false, true })
        for (auto* entry : table (isInput).all())
            if (const auto count = entry->byteCount.exchange (0); count != 0)
                Tarv::logInfo (isInput ? "MIDI INPUT  '%s': %d bytes received"
                                       : "MIDI OUTPUT '%s': %d bytes sent",
                               entry->displayName().c_str(), count);
}

void MidiManager::endByteCounting()
{
    byteCountTimer.stop();
    if (byteCountTimer.interval.exchange (1) != 1)
        logByteCounters();
}

} // namespace Tr
