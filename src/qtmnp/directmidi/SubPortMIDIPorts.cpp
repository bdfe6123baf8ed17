#include "qtmnp/directmidi/SubPortMIDIPorts.h"

#include "foundation/BStringList.h"
#include "foundation/Clock.h"
#include "midi/ports/MidiManagerDev.h"
#include "midi/ports/TypeCodes.h"
#include "platform/lock.h"

#include <type_traits>
#include <utility>

namespace Tr
{

using Tarv::BString;

// --- Descriptor ---------------------------------------------------------------------------------------

SubPortMIDIPortDescriptor::SubPortMIDIPortDescriptor (MidiDeviceFactory& family, bool input,
                                                      QTMNP_SubPort& port) :
    MidiDeviceDescriptor (&family, input, port.getStatus().localIndex, port.prefixedName (input),
                          port.identifierText(), {}, {}, "Tarv Software"),
    subPort (port.shared_from_this())
{
    kind = TypeCode::SUBP;
}

std::unique_ptr<MidiDeviceDescriptor> SubPortMIDIPortDescriptor::clone() const
{
    return std::unique_ptr<MidiDeviceDescriptor> (new SubPortMIDIPortDescriptor (*this));
}

bool SubPortMIDIPortDescriptor::equals (const MidiDeviceDescriptor* other) const
{
    return MidiDeviceDescriptor::equals (other)
           && static_cast<const SubPortMIDIPortDescriptor*> (other)->subPort == subPort;
}

// --- Both ports ---------------------------------------------------------------------------------------

template <typename Base>
void SubPortMIDIPort<Base>::join()
{
    const auto descriptor = this->getDescriptor();
    follow (descriptor->kind == TypeCode::SUBP
                ? static_cast<const SubPortMIDIPortDescriptor&> (*descriptor).subPort
                : nullptr);
}

template <typename Base>
void SubPortMIDIPort<Base>::leave()
{
    this->close();
    follow (nullptr);
}

template <typename Base>
std::shared_ptr<QTMNP_SubPort> SubPortMIDIPort<Base>::getSubPort() const
{
    const Lock hold (subPortLock);
    return subPort;
}

template <typename Base>
void SubPortMIDIPort<Base>::follow (std::shared_ptr<QTMNP_SubPort> next)
{
    std::shared_ptr<QTMNP_SubPort> old;
    {
        const Lock hold (subPortLock);
        if (subPort == next)
            return;
        old = std::exchange (subPort, next);
    }
    if (old != nullptr)
    {
        old->listeners.remove (this);
        detach (*old);
        if constexpr (std::is_same_v<Base, MidiInputBase>)
            if (next != nullptr)
                this->endNotes(); // that the peer held in its previous session
    }
    if (next != nullptr)
    {
        next->listeners.add (this);
        if (this->isOpen())
            attach (*next);
    }
}

template <typename Base>
void SubPortMIDIPort<Base>::descriptorChanged (const MidiDeviceDescriptor&)
{
    join();
}

template <typename Base>
uint16_t SubPortMIDIPort<Base>::direction() const
{
    return this->isInput() ? QTMNP_SubPort_In : QTMNP_SubPort_Out;
}

template <typename Base>
bool SubPortMIDIPort<Base>::isConnecting (const QTMNP_SubPort& asked) const
{
    const auto now = asked.getStatus();
    return now.phase == QTMNP_SubPort::Status::connecting && (now.requested & ~now.open & direction()) != 0;
}

template <typename Base>
bool SubPortMIDIPort<Base>::isConnected (const QTMNP_SubPort& asked) const
{
    return (asked.getStatus().open & direction()) != 0;
}

template <typename Base>
bool SubPortMIDIPort<Base>::openImpl (Tarv::BStringList* messages)
{
    const auto followed = getSubPort();
    if (followed == nullptr)
        return false;
    if (isConnecting (*followed))
    {
        if (messages != nullptr)
            messages->list.add (BString::format (this->isInput() ? "opening port %s '%s' asynchronously."
                                                                 : "opening %s port '%s' asynchronously.",
                                                 this->getDescriptor()->typeName().c_str(),
                                                 followed->getName().c_str()));
        this->openPending = true;
        if (isConnecting (*followed))
            return false;
        this->openPending = false; // the event came before the flag was set
    }
    if (! isConnected (*followed))
        return false;
    attach (*followed);
    this->handle = 1;
    return true;
}

template <typename Base>
void SubPortMIDIPort<Base>::closeImpl (int64_t)
{
    if (const auto followed = getSubPort())
        detach (*followed);
}

template <typename Base>
void SubPortMIDIPort<Base>::subPortConnected (QTMNP_SubPort& told)
{
    if (getSubPort().get() != &told)
        return;
    if (! isConnected (told))
    {
        if (! isConnecting (told))
            lose (told, QTMNP_SubPort_DirectionNotSupported);
    }
    else if (this->isOpening())
    {
        attach (told);
        this->finishOpen (true);
        if (! this->isOpen())
            detach (told);
    }
    else if (const auto* entry = this->getEntry(); entry != nullptr && entry->isRequested())
        this->open();
}

template <typename Base>
void SubPortMIDIPort<Base>::subPortDisconnected (QTMNP_SubPort& told, int reason)
{
    if (getSubPort().get() == &told && ! isConnected (told) && ! isConnecting (told))
        lose (told, reason);
}

template <typename Base>
void SubPortMIDIPort<Base>::lose (QTMNP_SubPort& lost, int reason)
{
    detach (lost);
    if (this->isOpening())
        this->finishOpen (false, QTMNP_SubPort::reasonName (reason));
    else
        this->handleUnexpectedClose();
}

template <typename Base>
void SubPortMIDIPort<Base>::subPortDetached (QTMNP_SubPort& told)
{
    if (getSubPort().get() != &told)
        return;
    this->handleUnexpectedClose();
    follow (nullptr);
}

template class SubPortMIDIPort<MidiInputBase>;
template class SubPortMIDIPort<MidiOutputBase>;

// --- Input --------------------------------------------------------------------------------------------

SubPortMIDIInput::SubPortMIDIInput (std::unique_ptr<MidiDeviceDescriptor> descriptor) :
    SubPortMIDIPort (std::move (descriptor))
{
    join();
}

SubPortMIDIInput::~SubPortMIDIInput()
{
    leave();
}

void SubPortMIDIInput::attach (QTMNP_SubPort& source)
{
    source.messageListeners.add (this);
}

void SubPortMIDIInput::detach (QTMNP_SubPort& source)
{
    source.messageListeners.remove (this);
}

void SubPortMIDIInput::subPortData (QTMNP_SubPort&, const uint8_t* bytes, int length)
{
    if (! isOpen())
        return;
    MIDIMessage message (bytes, length, Tarv::steadyMicroseconds());
    inject (message);
}

// --- Output -------------------------------------------------------------------------------------------

SubPortMIDIOutput::SubPortMIDIOutput (std::unique_ptr<MidiDeviceDescriptor> descriptor) :
    SubPortMIDIPort (std::move (descriptor))
{
    join();
}

SubPortMIDIOutput::~SubPortMIDIOutput()
{
    leave();
}

bool SubPortMIDIOutput::send (const MIDIMessage& message)
{
    const auto target = isOpen() ? getSubPort() : nullptr;
    return target != nullptr && target->send (message.data, message.length);
}

} // namespace Tr
