#include "midi/winmm/MidiOutputWin.h"

#include "foundation/BStringList.h"
#include "midi/ports/ByteParser.h"
#include "midi/winmm/WinDevices.h"

#include <algorithm>

namespace Tr
{

using Tarv::BString;

MidiOutputWin::~MidiOutputWin()
{
    close();
}

bool MidiOutputWin::openImpl (Tarv::BStringList* messages)
{
    const auto callback = [] (uintptr_t device, uint32_t message, uintptr_t self, uintptr_t first, uintptr_t)
    {
        auto& port = *reinterpret_cast<MidiOutputWin*> (self);
        if (message == MOM_CLOSE)
            port.isLost = true;
        else if (message == MOM_DONE)
            port.release (device, reinterpret_cast<const MIDIHDR*> (first));
    };

    // Its number may belong to another device by now.
    const auto port = getDescriptor();
    const auto found = findWinDevice (false, port->interfaceId);
    isLost = false;
    HMIDIOUT device = 0;
    uint32_t id = 0;
    const auto code = midiOutOpen (&device, found.value_or (MIDI_MAPPER), callback,
                                   reinterpret_cast<uintptr_t> (this), CALLBACK_FUNCTION);
    if (code != 0 && (device == 0 || midiOutGetID (device, &id) == MMSYSERR_INVALHANDLE))
    {
        const auto prefix =
            BString::format ("Cannot open MIDI output device \"%s\":", port->displayName().c_str());
        if (messages != nullptr)
            messages->list.add (winErrorText (false, code, prefix));
        return false;
    }
    handle = static_cast<int64_t> (device);
    return true;
}

void MidiOutputWin::closeImpl (int64_t oldHandle)
{
    // The driver gives back all messages before this returns.
    if (oldHandle != 0)
        midiOutClose (static_cast<HMIDIOUT> (oldHandle));
}

bool MidiOutputWin::send (const MIDIMessage& message)
{
    const auto device = static_cast<HMIDIOUT> (handle.load());
    if (device == 0 || message.length <= 0)
        return false;
    if (isLost)
    {
        handleUnexpectedClose();
        return false;
    }

    if (message.length > 3 || midiMessageLength (message.data[0]) != message.length)
        return sendLong (device, message);
    uint32_t packed = 0;
    for (int i = 0; i < message.length; ++i)
        packed |= static_cast<uint32_t> (message.data[i]) << (8 * i);
    return midiOutShortMsg (device, packed) == 0;
}

bool MidiOutputWin::sendLong (HMIDIOUT device, const MIDIMessage& message)
{
    // It is in the list before the driver gets it, since it may come back at once.
    std::list<LongMessage> made (1);
    auto& added = made.front();
    added.data.assign (message.data, message.data + message.length);
    added.header = { added.data.data(), static_cast<uint32_t> (message.length), 0, 0, 0 };
    {
        const std::lock_guard hold (pendingLock);
        pending.splice (pending.end(), made);
    }

    const bool isPrepared = midiOutPrepareHeader (device, &added.header, sizeof (MIDIHDR)) == 0;
    if (isPrepared && midiOutLongMsg (device, &added.header, sizeof (MIDIHDR)) == 0)
        return true;
    release (isPrepared ? device : 0, &added.header);
    return false;
}

void MidiOutputWin::release (HMIDIOUT device, const MIDIHDR* header)
{
    if (device != 0)
        midiOutUnprepareHeader (device, const_cast<MIDIHDR*> (header), sizeof (MIDIHDR));
    const std::lock_guard hold (pendingLock);
    std::erase_if (pending, [&] (const LongMessage& message) { return &message.header == header; });
}

int MidiOutputWin::pendingCount() const
{
    const std::lock_guard hold (pendingLock);
    return static_cast<int> (pending.size());
}

} // namespace Tr
