#include "midi2/MIDI2Device.h"

#include "foundation/ErrorMessageCallback.h"
#include "foundation/Json.h"
#include "midi/ports/MidiManager.h"
#include "midi/routing/MIDIAliasManager.h"
#include "midi/routing/MIDIRouter.h"
#include "midi2/MIDI2Factory.h"
#include "midi2/MIDICIProfileHandler.h"
#include "midi2/MIDICIPropertyExchangeHandler.h"
#include "midi2/UmpTunnel.h"

#include <chrono>
#include <thread>

// The ports and the state of a device. Its messages are handled in MIDI2DeviceMessages.cpp.

namespace Tr
{

using Tarv::BString;

static MIDIAlias* findPort (const BString& name, int direction)
{
    const auto trimmed = name.trim();
    return trimmed.isEmpty() ? nullptr : MIDIAliasManager::instance()->findAlias (trimmed, direction, true);
}

MIDI2Device::MIDI2Device (MIDI2Factory& owner, int64_t numberOfDevice, const BString& nameOfDevice,
                          const BString& inputName, const BString& outputName) :
    MIDI2Device (owner, numberOfDevice, nameOfDevice, findPort (inputName, MIDIAlias::input),
                 findPort (outputName, MIDIAlias::output))
{
}

MIDI2Device::MIDI2Device (MIDI2Factory& owner, int64_t numberOfDevice, const BString& nameOfDevice,
                          MIDIAlias* inputAlias, MIDIAlias* outputAlias) :
    number (numberOfDevice),
    factory (owner),
    name (nameOfDevice),
    input (inputAlias),
    output (outputAlias),
    discoveryTimer ("MIDI-CI", this, 20000, false, "MIDI2 " + nameOfDevice + " discovery timer"),
    propertyExchange (std::make_unique<MIDICIPropertyExchangeHandler> (*this, owner)),
    profileConfiguration (std::make_unique<MIDICIProfileHandler> (*this, owner)),
    handlers{ profileConfiguration.get(), propertyExchange.get() }
{
    discoveryTimer.firstDelay = 50;
    auto identity = info.getIdentity();
    identity.maxSysExSize = 512;
    info.setIdentity (identity);
    info.properties.listeners.add (this);
}

MIDI2Device::~MIDI2Device()
{
    stop();
    discoveryTimer.stopAndWait();
    info.properties.listeners.remove (this);
}

void MIDI2Device::markChanged()
{
    changed = true;
    factory.changes.changed();
}

// --- Settings -------------------------------------------------------------------------------------------

void MIDI2Device::setName (const BString& next)
{
    if (name == next)
        return;
    name = next;
    restartDiscovery();
    markChanged();
}

void MIDI2Device::setEnabled (bool on)
{
    if (std::exchange (enabled, on) == on)
        return;
    if (! on)
        stop();
    else if (factory.isRunning())
        start();
    markChanged();
}

void MIDI2Device::setType (Type next)
{
    if (std::exchange (type, next) == next)
        return;
    auto identity = info.getIdentity();
    if (type == myself)
    {
        identity.manufacturer = 0x7D0000; // for non-commercial use, because this program has no ID of its own
        info.setIdentity (identity);
    }
    else
    {
        info.properties.fillDeviceInfoDefaults();
        info.properties.readIdentity (identity);
        info.setIdentity (identity);
        info.properties.writeIdentity (info.getIdentity());
    }
    publishPorts();
    restartDiscovery();
    markChanged();
}

bool MIDI2Device::setPorts (const BString& inputName, const BString& outputName)
{
    auto* const nextInput = findPort (inputName, MIDIAlias::input);
    auto* const nextOutput = findPort (outputName, MIDIAlias::output);
    if (nextInput == input && nextOutput == output)
        return false;
    input = nextInput;
    output = nextOutput;
    if (state == active)
        setState (waiting);
    updatePortRequests();
    updateState();
    markChanged();
    return true;
}

bool MIDI2Device::sharesPort (const MIDI2Device& other, bool isInput) const
{
    const auto* const own = isInput ? input : output;
    const auto* const others = isInput ? other.input : other.output;
    return own != nullptr && others != nullptr && own->getName().equals (others->getName(), true);
}

void MIDI2Device::setPropertiesFile (const BString& path)
{
    if (propertiesFile == path)
        return;
    propertiesFile = path;
    auto properties = Tarv::BVar::makeObject();
    if (! path.isEmpty())
    {
        const auto error = Tarv::readJSONFile (path, &properties);
        if (error.code != 0)
            Tarv::logError (error.message);
        else if (! properties.isObject())
            Tarv::logError ("%s: the properties of a MIDI 2.0 device have to be a JSON object.",
                            path.c_str());
        if (error.code != 0)
            properties = Tarv::BVar::unset();
    }
    info.properties.setProperties (properties);
    restartDiscovery();
    markChanged();
}

void MIDI2Device::setTranslationAvailable (bool on)
{
    if (std::exchange (translationAvailable, on) != on)
        markChanged();
}

void MIDI2Device::setTranslationForced (bool on)
{
    if (std::exchange (translationForced, on) == on)
        return;
    updateTranslation();
    markChanged();
}

void MIDI2Device::setResponder (bool on)
{
    if (std::exchange (responder, on) == on)
        return;
    updatePortRequests();
    markChanged();
}

void MIDI2Device::setInitiator (bool on)
{
    if (std::exchange (initiator, on) == on)
        return;
    updatePortRequests();
    if (on || state != active)
        restartDiscovery();
    markChanged();
}

void MIDI2Device::setRegularDiscovery (bool on)
{
    if (discoveryTimer.repeat.exchange (on) == on)
        return;
    restartDiscovery();
    markChanged();
}

void MIDI2Device::setAllPorts (bool on)
{
    if (allPorts == on)
        return;
    const bool wasRunning = state != stopped;
    state = stopped;
    updatePortRequests();
    allPorts = on;
    if (wasRunning)
    {
        state = waiting;
        updatePortRequests();
        updateState();
    }
    markChanged();
}

// --- State ----------------------------------------------------------------------------------------------

void MIDI2Device::takeNewMUID (int old)
{
    info.setMUID (factory.chooseMUID (old));
}

void MIDI2Device::start()
{
    auto* const manager = MidiManager::getExisting();
    if (! enabled || ! factory.isRunning() || manager == nullptr)
        return;
    if (state == stopped)
        takeNewMUID (0);
    state = waiting;
    messagesSent = 0;
    manager->listListeners.add (this);
    manager->controlListeners.add (this);
    updatePortRequests();
    updateState();
    markChanged();
    if (discoveryTimer.repeat)
        discoveryTimer.start();
    for (auto* handler : handlers)
        handler->enable();
}

void MIDI2Device::stop()
{
    for (auto* handler : handlers)
        handler->disable();
    discoveryTimer.stop();
    if (state == stopped)
        return;

    state = stopped;
    auto* const manager = MidiManager::getExisting();
    if (manager != nullptr && MIDIAliasManager::getExisting() != nullptr)
    {
        sendInvalidateMUID (info.getMUID());
        // The message has to leave before the ports close.
        std::this_thread::sleep_for (std::chrono::milliseconds (10));
    }
    updatePortRequests();
    if (manager != nullptr)
    {
        manager->controlListeners.remove (this);
        manager->listListeners.remove (this);
    }
    notifyMUIDInvalidated (info.getMUID(), true);
    info.setMUID (0);
    markChanged();
}

void MIDI2Device::setState (State next)
{
    if (std::exchange (state, next) == next)
        return;
    if (next == active)
        restartDiscovery();
    else
        discoveryTimer.stop();
    markChanged();
}

void MIDI2Device::updateState()
{
    auto* const manager = MidiManager::getExisting();
    if (manager == nullptr || state == stopped)
        return;
    const auto isOpen = [manager] (MIDIAlias* port)
    { return manager->getAliasPortState (port) >= MidiManager::openRequested; };
    setState (allPorts || (isOpen (input) && isOpen (output)) ? active : waiting);
}

void MIDI2Device::restartDiscovery()
{
    discoveryTimer.firstDelay = 50;
    if (state == active)
        discoveryTimer.start();
    else
        discoveryTimer.stop();
}

// --- Ports ----------------------------------------------------------------------------------------------

void MIDI2Device::updatePortRequests()
{
    publishPorts();
    auto* const manager = MidiManager::getExisting();
    if (manager == nullptr)
        return;
    if (isListening())
    {
        manager->addMessageListener (this);
        manager->addOutputListener (this);
    }
    else
    {
        manager->messageListeners.remove (this);
        manager->outputListeners.remove (this);
    }

    MIDIAliasList inputs, outputs;
    if (isListening() && allPorts)
        for (const bool isInput : { true, false })
            for (int i = 0; i < manager->countDevices (isInput); ++i)
            {
                auto* const alias = manager->getDeviceAlias (i, isInput);
                if (alias != nullptr && manager->getAliasPortState (alias) >= MidiManager::closedRequested)
                    (isInput ? inputs : outputs).add (alias);
            }
    else if (isListening() && input != nullptr && output != nullptr)
    {
        inputs.add (input);
        outputs.add (output);
    }
    manager->setRequestedAliases (this, inputs, outputs);
}

void MIDI2Device::publishPorts()
{
    const auto old = ports.get();
    auto next = std::make_shared<Ports> (Ports{ type, allPorts, input, output, nullptr });
    const bool hasTarget = (type == proxy ? input : output) != nullptr;
    const bool isOn = factory.isUmpEnabled() && translationForced && ! allPorts && hasTarget && isListening();
    if (isOn)
        next->translation = old != nullptr && old->translation != nullptr
                                ? old->translation
                                : std::make_shared<MIDI2Translation>();
    ports.set (std::move (next));
    translates = isOn;
}

void MIDI2Device::updateTranslation()
{
    publishPorts();
}

bool MIDI2Device::usesPort (int index, bool isInput) const
{
    const auto now = ports.get();
    auto* const manager = MidiManager::getExisting();
    auto* const port = manager == nullptr || index < 0 ? nullptr : manager->getDeviceAlias (index, isInput);
    if (port == nullptr || now == nullptr)
        return false;
    const auto* const router = MIDIRouter::getExisting();
    const auto concerns = [&] (MIDIAlias* own)
    {
        return own != nullptr
               && (own->getPort() == port->getPort()
                   || (router != nullptr && (router->isRouted (own, port) || router->isRouted (port, own))));
    };
    return now->areAll || concerns (now->input) || concerns (now->output);
}

void MIDI2Device::notePortEvent (bool isOpened)
{
    if (isOpened)
        portOpenedAgain = true;
    portsChanged = true; // set this last, because handlePortEvents reads portOpenedAgain after it
    factory.wake();
}

void MIDI2Device::handlePortEvents()
{
    if (! portsChanged.exchange (false) || state == stopped)
        return;
    if (allPorts)
        updatePortRequests();
    updateState();
    if (portOpenedAgain.exchange (false))
        restartDiscovery();
}

// --- From other threads ---------------------------------------------------------------------------------

void MIDI2Device::listChanged()
{
    notePortEvent (false);
}

void MIDI2Device::portOpened (int index, bool isInput)
{
    if (usesPort (index, isInput))
        notePortEvent (true);
}

void MIDI2Device::portClosed (int index, bool isInput)
{
    if (usesPort (index, isInput))
        notePortEvent (false);
}

void MIDI2Device::portAlert (int index, bool isInput, const BString&)
{
    if (usesPort (index, isInput))
        notePortEvent (false);
}

void MIDI2Device::onTimer (Tarv::BTimer*)
{
    factory.runFor (number, [] (MIDI2Device& device) { device.discoveryTick(); });
}

// Accesses no member after it has sent a message, because sending can take long or end this device.
void MIDI2Device::receive (MIDIAlias* alias, MIDIMessage& message, bool& goOn)
{
    if (message.length <= 0 || (message.data[0] != 0xF0 && ! translates))
        return;
    const auto now = ports.get();
    if (now == nullptr || alias == nullptr)
        return;
    const bool isFromInput = alias->isInput();
    const auto* const own = isFromInput ? now->input : now->output;
    const auto* const port = alias->getPort();
    if (! now->areAll && (own == nullptr || port == nullptr || own->getPort() != port))
        return;

    const bool isProxy = now->type == proxy && ! now->areAll;
    const auto translation = now->translation;
    // Either the instrument of a proxy has sent this message, or this system is sending it.
    if (isFromInput == isProxy)
    {
        if (translation != nullptr
            && translation->sendAsTunnel (message, isProxy ? *now->input : *now->output))
            goOn = false;
        return;
    }

    const std::span<const uint8_t> bytes (message.data, static_cast<size_t> (message.length));
    if (CIReader (bytes).isMidiCI() || isIdentityRequest (bytes))
        factory.post (number, alias, message);
    else if (auto* const target = isProxy ? now->output : now->input;
             translation != nullptr && target != nullptr && umpTunnel::isTunnel (bytes))
    {
        const void* const player = message.source == nullptr ? nullptr : message.source->getPort();
        if (translation->sendFromTunnel (message, *target, player))
            goOn = false;
    }
}

} // namespace Tr
