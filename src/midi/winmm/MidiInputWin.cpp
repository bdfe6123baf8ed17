#include "midi/winmm/MidiInputWin.h"

#include "foundation/BStringList.h"
#include "foundation/Clock.h"
#include "midi/winmm/WinDevices.h"

namespace Tr
{

using Tarv::BString;

MidiInputWin::~MidiInputWin()
{
    close();
}

bool MidiInputWin::openImpl (Tarv::BStringList* messages)
{
    // Its number may belong to another device by now.
    const auto port = getDescriptor();
    const auto id = findWinDevice (true, port->interfaceId);
    const auto name = port->displayName();
    opening.reset (new WinInputOpening (port->typeName() + ": " + name, makeReceiver()));
    const auto failure = opening->open (id.value_or (MIDI_MAPPER), name);
    if (failure.isEmpty())
    {
        handle = static_cast<int64_t> (opening->getHandle());
        return true;
    }
    if (messages != nullptr)
        messages->list.add (failure);
    closeImpl (0);
    return false;
}

void MidiInputWin::closeImpl (int64_t)
{
    if (opening == nullptr)
        return;
    // One driver hangs in the reset.
    opening->close (displayName().indexOf ("Yoke", true) < 0);
    opening.reset();
}

WinInputOpening::Receiver MidiInputWin::makeReceiver()
{
    // The port may be given up while it delivers, but not deleted.
    const auto weak = weak_from_this();
    const auto deliverTo = [weak] (MIDIMessage& message)
    {
        if (const auto port = weak.lock())
            static_cast<MidiInputWin&> (*port).deliver (message.data, message.length,
                                                        Tarv::steadyMicroseconds());
    };
    const auto close = [weak]
    {
        if (const auto port = weak.lock())
            port->handleUnexpectedClose();
    };
    return { deliverTo, close };
}

} // namespace Tr
