#include "midi/devices/Device.h"

#include "midi/devices/DeviceManager.h"
#include "midi/devices/DeviceTypes.h"

#include <algorithm>
#include <chrono>
#include <thread>

namespace Tr
{

using State = DeviceState;
using Tarv::BString;

Device::Requester::~Requester()
{
    if (requests == 0)
        return;
    if (const auto* types = DeviceTypes::getExisting())
        for (const auto& manager : types->getManagers())
            manager->withdraw (this);
}

constinit Mutex Device::lock;

Device::Device (DeviceManager& owner, const BString& deviceName, uint32_t initialFlags) :
    manager (owner),
    flags (initialFlags),
    state (isAlias() ? State::unassigned : State::unplugged),
    name (deviceName),
    baseName (deviceName)
{
}

Device::~Device() = default;

// --- What it is ---------------------------------------------------------------------------------------

BString Device::getName() const
{
    const Lock hold (lock);
    return name;
}

BString Device::getBaseName() const
{
    const Lock hold (lock);
    return baseName;
}

BString Device::displayName() const
{
    const Lock hold (lock);
    if (description.isEmpty())
        return name;
    return description.indexOf (name, true) >= 0 ? description : name + " - " + description;
}

BString Device::toText() const
{
    return manager.typeName + " " + displayName() + ":" + Tr::toText (getState());
}

State Device::getState() const
{
    const auto own = state.load();
    const auto* device = target.load();
    return own == State::destroyed || device == nullptr ? own : device->getState();
}

void Device::setState (State next)
{
    if (state == next || state == State::destroyed)
        return;
    state = next;
    manager.markChanged (*this);
}

void Device::setFlag (uint32_t bits, bool on, bool notify)
{
    const DeviceManager::Update update (manager);
    const Lock hold (lock);
    const auto old = flags.load();
    const auto next = on ? old | bits : old & ~bits;
    if (next == old || state == State::destroyed)
        return;
    flags = next;
    if (notify)
        manager.markChanged (*this);
}

uint32_t Device::directions() const
{
    return (hasFlag (hasInput) ? deviceInput : 0) | (hasFlag (hasOutput) ? deviceOutput : 0);
}

// --- Requests -----------------------------------------------------------------------------------------

static uint32_t directionsOf (uint32_t mode)
{
    return (mode & deviceBoth) == 0 ? deviceBoth : mode & deviceBoth;
}

uint32_t Device::requestedMode() const
{
    uint32_t mode = 0;
    for (const auto& request : requests)
        mode |= request.mode;
    return mode;
}

uint32_t Device::requestedDirections() const
{
    return requestedMode() & deviceBoth;
}

void Device::setRequest (const void* requester, uint32_t mode)
{
    mode |= directionsOf (mode);
    const auto known = std::find_if (requests.begin(), requests.end(),
                                     [&] (const Request& request) { return request.requester == requester; });
    if (known == requests.end())
        requests.push_back ({ requester, mode });
    else
        known->mode = mode;
}

bool Device::reduceRequest (const void* requester, uint32_t released)
{
    const auto known = std::find_if (requests.begin(), requests.end(),
                                     [&] (const Request& request) { return request.requester == requester; });
    if (known == requests.end())
        return false;
    known->mode &= ~released;
    if ((known->mode & deviceBoth) == 0)
        requests.erase (known);
    return true;
}

bool Device::addRequester (Requester* requester, uint32_t mode)
{
    const DeviceManager::Update update (manager);
    Lock hold (lock);
    if (requester == nullptr || state == State::destroyed)
        return false;

    const auto others = requests.size();
    setRequest (requester, mode);
    if (requests.size() > others)
        ++requester->requests;
    if (! isAlias())
        return serve (hold);

    auto* device = target.load();
    if (device == nullptr)
        return waitFor (waitWhileUnassigned);
    device->setRequest (this, requestedMode());
    return device->serve (hold);
}

bool Device::removeRequester (Requester* requester, uint32_t released)
{
    const DeviceManager::Update update (manager);
    Lock hold (lock);
    const auto all = requests.size();
    if (! reduceRequest (requester, directionsOf (released)))
        return false;
    if (requests.size() < all)
        --requester->requests;

    if (! isAlias())
    {
        release (hold);
    }
    else if (auto* device = target.load())
    {
        device->reduceRequest (this, deviceBoth & ~requestedDirections());
        device->release (hold);
    }
    else if (requests.empty())
    {
        setState (State::unassigned);
    }
    return true;
}

// Call this when the requests can't be served now. `reason` is the flag of requests that wait in this case.
// Returns false if there are none.
bool Device::waitFor (Mode reason)
{
    const auto mode = requestedMode();
    if ((mode & reason) == 0)
        return false;
    const auto has = directions();
    if (const auto waiting = (pendingDirections (state, has) | mode) & has; waiting != 0)
        setState (pendingState (waiting, has));
    return true;
}

// --- Opening and closing ------------------------------------------------------------------------------

bool Device::serve (Lock& hold)
{
    // Only a thread of the device itself needs a value in advance, because it may not wait for the attempt.
    // Another thread may have yet to read the result of its own attempt.
    if (isOwnThread())
        isServed = (requestedMode() & waitAfterFailure) != 0;
    takeTurn (hold, &Device::openNow);
    return isServed;
}

void Device::release (Lock& hold)
{
    takeTurn (hold, &Device::closeNow);
}

void Device::serveAgain (Lock& hold)
{
    takeTurn (hold, &Device::openAndClose);
}

void Device::closeBroken()
{
    const DeviceManager::Update update (manager);
    work.run ([this] { takeStep (&Device::closeUseless); });
}

// Returns when the step is done. But a thread of the device itself can't wait while another thread opens or
// closes the device, because the other thread may be waiting for it. Then this returns at once, and the other
// thread handles all requests afterwards.
void Device::takeTurn (Lock& hold, void (Device::*step) (Lock&))
{
    hold.unlock();
    if (isOwnThread())
        work.repeat ([this] { takeStep (&Device::openAndClose); });
    else
        work.runAndWait ([&] { takeStep (step); });
    hold.lock();
}

void Device::takeStep (void (Device::*step) (Lock&))
{
    Lock hold (lock);
    closeUseless (hold);
    (this->*step) (hold);
    closeUseless (hold);
}

void Device::openAgain()
{
    const DeviceManager::Update update (manager);
    if (isOwnThread())
        work.run ([this] { reopen(); });
    else
        work.runAndWait ([this] { reopen(); });
}

void Device::reopen()
{
    Lock hold (lock);
    closeUseless (hold);
    const auto wasOpen = openDirections (state, directions());
    hold.unlock();
    if (wasOpen != 0)
        closeImpl (deviceBoth);
    bool isBack = false;
    if (wasOpen != 0)
    {
        std::this_thread::sleep_for (std::chrono::milliseconds (10)); // some drivers need this pause
        isBack = openImpl (wasOpen);
    }
    hold.lock();
    if (wasOpen == 0 || isLost)
    {
        closeUseless (hold);
        openAndClose (hold);
    }
    else if (! isBack)
    {
        setState (State::closed);
        waitFor (waitAfterFailure);
    }
    closeUseless (hold);
    manager.markChanged (*this); // ports that failed to open the device before may try again at once
}

void Device::openAndClose (Lock& hold)
{
    closeNow (hold);
    openNow (hold);
}

void Device::closeUseless (Lock& hold)
{
    while (isLost || isBroken())
    {
        const bool isGone = isLost;
        closeLost (hold);
        if (! isGone && isAvailable (state))
            setState (pendingState (openDirections (state, directions()), directions()));
    }
}

// Closes what was open when the device went away. That is useless now, even if the device is back.
void Device::closeLost (Lock& hold)
{
    isLost = false;
    hold.unlock();
    closeImpl (deviceBoth);
    hold.lock();
}

void Device::openNow (Lock& hold)
{
    if (! isAvailable (state))
    {
        isServed = waitFor (waitWhileMissing);
        return;
    }
    const auto has = directions();
    const auto missing = requestedDirections() & has & ~openDirections (state, has);
    isServed = true;
    if (missing == 0)
        return;

    hold.unlock();
    const bool isOpened = openImpl (missing);
    hold.lock();
    if (isLost)
    {
        closeLost (hold);
        openNow (hold);
    }
    else if (isOpened)
        setState (openState (openDirections (state, has) | missing, has));
    else
        isServed = waitFor (waitAfterFailure);
}

// Closes the directions that aren't requested.
void Device::closeNow (Lock& hold)
{
    const auto has = directions();
    const auto unwanted = deviceBoth & ~requestedDirections();
    if (const auto toClose = openDirections (state, has) & unwanted; toClose != 0)
    {
        hold.unlock();
        closeImpl (toClose);
        hold.lock();
    }

    if (isAvailable (state))
        setState (openState (openDirections (state, has) & ~unwanted, has));
    else if (const auto waiting = pendingDirections (state, has) & ~unwanted; waiting != 0 || ! isPresent)
        setState (pendingState (waiting, has));
    else
        setState (State::closed);
}

// --- Aliases ------------------------------------------------------------------------------------------

bool Device::setTarget (Device* device)
{
    const DeviceManager::Update update (manager);
    Lock hold (lock);
    if (! isAlias() || state == State::destroyed)
        return false;
    if (device != nullptr && (device->isAlias() || device->state == State::destroyed))
        return false;

    auto* const old = target.exchange (device);
    if (device == old)
        return true;
    state = State::unassigned;
    manager.markChanged (*this);
    manager.aliasesChangedOwed = true;
    if (old != nullptr && old->reduceRequest (this, deviceBoth))
        old->release (hold);

    // An unassigned alias keeps the configuration of its last device, and hands it to the next.
    hold.unlock();
    if (device == nullptr)
        copyConfigFrom (*old);
    else if (ownConfig.exchange (false))
        device->copyConfigFrom (*this);
    else if (old != nullptr)
        device->inheritConfig (*old);
    hold.lock();

    if (device != nullptr && target == device && ! requests.empty())
    {
        device->setRequest (this, requestedMode());
        device->serve (hold);
    }
    return true;
}

bool Device::assignAlias (const BString& deviceName)
{
    const DeviceManager::Update update (manager);
    return isAlias() && ! isDestroyed() && setTarget (manager.findOrCreateDevice (deviceName, false));
}

void Device::inheritConfig (const Device& former)
{
    const auto* holder = former.resolve();
    if (! hasConfig())
        copyConfigFrom (holder == nullptr ? former : *holder);
}

// --- The end ------------------------------------------------------------------------------------------

bool Device::destroy()
{
    const DeviceManager::Update update (manager);
    Lock hold (lock);
    if (state == State::destroyed)
        return true;
    if (! isAlias() && state != State::unplugged)
        return false;

    for (const auto& other : manager.devices)
        if (other->target == this)
            other->end();
    auto* const device = target.load();
    end();
    if (device != nullptr && device->reduceRequest (this, deviceBoth))
        device->release (hold);
    return true;
}

void Device::end()
{
    setState (State::destroyed);
    target = nullptr;
    requests.clear();
    flags &= ~(hasInput | hasOutput);
    manager.listChangedOwed = true;
}

} // namespace Tr
