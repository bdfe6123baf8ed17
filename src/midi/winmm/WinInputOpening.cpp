#include "midi/winmm/WinInputOpening.h"

#include "foundation/ErrorMessageCallback.h"
#include "midi/ports/ByteParser.h"
#include "midi/ports/MIDIMessage.h"
#include "midi/winmm/WinDevices.h"

#include <utility>

namespace Tr
{

using Tarv::BString;

WinInputOpening::WinInputOpening (const BString& threadName, Receiver receiverOfMessages) :
    BThread (threadName),
    receiver (std::move (receiverOfMessages))
{
    setPriority (2);
}

WinInputOpening::~WinInputOpening() = default;

BString WinInputOpening::open (uint32_t deviceId, const BString& portName)
{
    const auto callback =
        [] (uintptr_t source, uint32_t message, uintptr_t self, uintptr_t first, uintptr_t second)
    {
        auto& opening = *reinterpret_cast<WinInputOpening*> (self);
        if (source == opening.handle && ! opening.isClosed)
            opening.push (message, first, second);
    };
    const auto failure = [&] (MMRESULT code)
    {
        return winErrorText (true, code,
                             BString::format ("Cannot open MIDI input device \"%s\":", portName.c_str()));
    };

    HMIDIIN opened = 0;
    uint32_t id = 0;
    const auto code = midiInOpen (&opened, deviceId, callback, reinterpret_cast<uintptr_t> (this),
                                  CALLBACK_FUNCTION | MIDI_IO_STATUS);
    if (code != 0 && (opened == 0 || midiInGetID (opened, &id) == MMSYSERR_INVALHANDLE))
        return failure (code);
    handle = opened;

    for (int i = 0; i < bufferCount; ++i)
    {
        auto* header = &buffers.emplace_back().header;
        if (midiInPrepareHeader (opened, header, sizeof (MIDIHDR)) != 0
            || midiInAddBuffer (opened, header, sizeof (MIDIHDR)) != 0)
            return "Cannot open MIDI IN port (prepare headers)";
    }
    if (const auto result = midiInStart (opened); result != 0)
        return failure (result);
    return start() ? "" : "Cannot start MIDI IN port (thread)";
}

void WinInputOpening::close (bool withReset)
{
    const auto opened = handle.load();
    if (opened == 0 || isClosed.exchange (true))
        return;

    midiInStop (opened);
    if (withReset)
        midiInReset (opened);
    for (auto& buffer : buffers)
        midiInUnprepareHeader (opened, &buffer.header, sizeof (MIDIHDR));
    midiInClose (opened);
}

void WinInputOpening::push (uint32_t message, uintptr_t first, uintptr_t second)
{
    const auto dropped = ring.push ({ message, first, second }, isRunning());
    for (const auto& entry : dropped)
        if (entry.message == MIM_LONGDATA || entry.message == MIM_LONGERROR)
            giveBack (entry.first);
    if (dropped.size() == 1 && ! overflowReported.exchange (true))
        Tarv::logError ("MIDI IN buffer overflow (MIDI messages lost).");
    wake();
}

void WinInputOpening::run()
{
    while (! isStopRequested())
    {
        while (const auto entry = ring.pop())
        {
            handleEntry (*entry);
            if (isStopRequested())
                return;
        }
        if (overflowReported.exchange (false))
            Tarv::logError ("MIDI IN buffer OK.");
        waitForWake (500);
    }
}

void WinInputOpening::handleEntry (const WinInputRing::Entry& entry)
{
    const auto time = static_cast<int64_t> (entry.second);
    switch (entry.message)
    {
        case MIM_CLOSE:
            receiver.lost();
            break;

        case MIM_DATA:
        case MIM_ERROR:
        case MIM_MOREDATA:
        {
            const uint8_t bytes[] = { static_cast<uint8_t> (entry.first),
                                      static_cast<uint8_t> (entry.first >> 8),
                                      static_cast<uint8_t> (entry.first >> 16) };
            MIDIMessage message (bytes, midiMessageLength (bytes[0]), time);
            if (message.length > 0)
                receiver.received (message);
            break;
        }

        case MIM_LONGDATA:
        case MIM_LONGERROR:
        {
            const auto& header = *reinterpret_cast<const MIDIHDR*> (entry.first);
            MIDIMessage message (header.data, static_cast<int> (header.recorded), time);
            if (message.length > 0)
                receiver.received (message);
            giveBack (entry.first);
            break;
        }

        default:
            break;
    }
}

void WinInputOpening::giveBack (uintptr_t header)
{
    if (! isClosed)
        midiInAddBuffer (handle, reinterpret_cast<MIDIHDR*> (header), sizeof (MIDIHDR));
}

} // namespace Tr
