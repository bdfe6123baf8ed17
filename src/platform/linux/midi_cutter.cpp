#include "platform/linux/midi_cutter.h"

namespace platform
{

int MidiCutter::messageLength (uint8_t status)
{
    if (status < 0x80 || status == 0xF0)
        return 0;
    if (status < 0xF0)
        return status >= 0xC0 && status < 0xE0 ? 2 : 3;
    return status == 0xF2 ? 3 : status == 0xF1 || status == 0xF3 ? 2 : 1;
}

void MidiCutter::reset()
{
    sysEx.clear();
    isSysExOpen = false;
    have = 0;
    runningStatus = 0;
}

bool MidiCutter::cut (const uint8_t* data, size_t length, const Sink& sink)
{
    isDataOfSysEx = isSysExOpen;
    bool isFirst = true;
    for (const auto* byte = data; byte != data + length; ++byte)
    {
        const bool isRealTime = *byte >= 0xF8;
        const bool taken = isRealTime      ? sink (byte, 1)
                           : *byte >= 0x80 ? takeStatus (*byte, isFirst, sink)
                                           : takeData (*byte, sink);
        if (! taken)
        {
            reset();
            return false;
        }
        isFirst = isFirst && isRealTime;
    }
    return true;
}

bool MidiCutter::takeStatus (uint8_t status, bool isFirst, const Sink& sink)
{
    have = 0;
    if (status == 0xF7)
        return ! isSysExOpen || endSysEx (sink);

    if (status == 0xF0)
    {
        if (isSysExOpen && ! endSysEx (sink))
            return false;
        isSysExOpen = isDataOfSysEx = true;
        runningStatus = 0;
        return appendToSysEx (status, sink);
    }

    if (isDataOfSysEx && ! isFirst && ! endSysEx (sink))
        return false;
    isDataOfSysEx = false;

    if (status < 0xF0)
        runningStatus = status;
    else if (status <= 0xF3)
        runningStatus = 0;

    if (messageLength (status) == 1)
        return sink (&status, 1);
    message[0] = status;
    have = 1;
    return true;
}

bool MidiCutter::takeData (uint8_t byte, const Sink& sink)
{
    if (isDataOfSysEx)
        return appendToSysEx (byte, sink);

    if (have == 0)
    {
        if (runningStatus == 0)
            return true;
        message[0] = runningStatus;
        have = 1;
    }
    message[have++] = byte;
    const auto whole = messageLength (message[0]);
    if (have < whole)
        return true;
    have = 0;
    return sink (message, static_cast<size_t> (whole));
}

bool MidiCutter::endSysEx (const Sink& sink)
{
    if (! appendToSysEx (0xF7, sink))
        return false;
    isSysExOpen = isDataOfSysEx = false;
    const bool taken = sink (sysEx.data(), sysEx.size());
    sysEx.clear();
    return taken;
}

bool MidiCutter::appendToSysEx (uint8_t byte, const Sink& sink)
{
    if (sysEx.size() == longestMessage)
    {
        if (! sink (sysEx.data(), sysEx.size()))
            return false;
        sysEx.clear();
    }
    sysEx.push_back (byte);
    return true;
}

} // namespace platform
