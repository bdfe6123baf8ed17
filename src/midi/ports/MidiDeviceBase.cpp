#include "midi/ports/MidiDeviceBase.h"

#include "foundation/BStringList.h"
#include "foundation/ErrorMessageCallback.h"
#include "midi/ports/MidiDeviceFactory.h"
#include "midi/routing/MidiLock.h"
#include "platform/lock.h"

#include <utility>

namespace Tr
{

using Listener = MidiDeviceFactory::Listener;

MidiDeviceBase::MidiDeviceBase (std::unique_ptr<MidiDeviceDescriptor> portDescriptor) :
    isInputPort (portDescriptor->isInput),
    currentDescriptor (std::move (portDescriptor))
{
}

MidiDeviceBase::~MidiDeviceBase() = default;

bool MidiDeviceBase::open()
{
    Tarv::BStringList messages;
    // A thread that closes the port may wait for a delivery that came along here.
    if (! lock.tryLock())
        return isOpen();
    const bool wasOpen = isOpen();
    const bool isNowOpen = ! wasOpen && openImpl (&messages);
    if (isNowOpen)
        openPending = false; // This may have been the second attempt of an opening that was under way.
    lock.unlock();
    if (wasOpen)
        return true;
    for (const auto& text : messages.list)
        Tarv::logInfo (text);
    if (! isNowOpen)
        return false;
    onOpened();
    tellFamily ([] (Listener& listener, MidiDeviceBase& port) { listener.opened (port); });
    return true;
}

void MidiDeviceBase::close()
{
    closeNow();
}

bool MidiDeviceBase::closeNow()
{
    // Looked at without the lock first: closeImpl may wait for a thread that comes along here.
    if (! isOpen() && ! openPending)
        return false;

    {
        const Lock hold (lock);
        const auto oldHandle = handle.exchange (0);
        const auto wasPending = openPending.exchange (false);
        if (oldHandle == 0 && ! wasPending)
            return false;
        closeImpl (oldHandle);
    }
    onClosed();
    tellFamily ([] (Listener& listener, MidiDeviceBase& port) { listener.closed (port); });
    return true;
}

void MidiDeviceBase::finishOpen (bool success, const Tarv::BString& errorText)
{
    if (! openPending)
        return;

    int64_t leftOpen = 0;
    {
        const Lock hold (lock);
        if (! openPending)
            return;
        if (success && ! isOpen())
            handle = 1;
        openPending = false; // Only now: nobody may take the port for closed in between.
        if (! success)
            leftOpen = handle.exchange (0);
        if (leftOpen != 0)
            closeImpl (leftOpen);
    }

    if (success)
    {
        onOpened();
        tellFamily ([] (Listener& listener, MidiDeviceBase& port) { listener.opened (port); });
        return;
    }
    tellFamily ([&] (Listener& listener, MidiDeviceBase& port) { listener.openFailed (port, errorText); });
    if (leftOpen != 0)
    {
        onClosed();
        tellFamily ([] (Listener& listener, MidiDeviceBase& port) { listener.closed (port); });
    }
}

void MidiDeviceBase::handleUnexpectedClose()
{
    if (! isOpen())
        finishOpen (false, "unexpectedly closed");
    else if (closeNow())
        tellFamily ([] (Listener& listener, MidiDeviceBase& port) { listener.unexpectedlyClosed (port); });
}

void MidiDeviceBase::reportReturn()
{
    tellFamily ([] (Listener& listener, MidiDeviceBase& port) { listener.returned (port); });
}

void MidiDeviceBase::setDescriptor (std::unique_ptr<MidiDeviceDescriptor> next)
{
    const auto old = currentDescriptor.get();
    currentDescriptor.set (std::move (next));
    MidiLock::afterwards ([self = shared_from_this(), old] { self->descriptorChanged (*old); });
}

template <typename Function>
void MidiDeviceBase::tellFamily (Function&& function)
{
    const auto now = getDescriptor();
    if (now->factory == nullptr)
        return;
    if (auto* listener = now->factory->listener.load())
        function (*listener, *this);
}

} // namespace Tr
