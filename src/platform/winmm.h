#pragma once

#include <cstdint>

// The computer's MIDI devices. Device ids run from 0 to the number of devices; an id belongs to one
// device for the whole run, and a device that went answers with errors until it returns.
//
// Callbacks run on one thread of the layer, "MIDI", one at a time and in order; only MOM_DONE comes on
// the thread that sends. They may take locks and call these functions. After a close has returned no
// callback runs and no buffer is touched; a close from inside the callback does not wait for itself.
// Handles are never used again, so a late call with an old one fails and does no harm.

using MMRESULT = uint32_t; // 0 is success
using HMIDIIN = uintptr_t;
using HMIDIOUT = uintptr_t;

constexpr uint32_t MIDI_MAPPER = 0xFFFFFFFF; // -1 as an unsigned id; there is no such device here

constexpr MMRESULT MMSYSERR_ALLOCATED = 4;
constexpr MMRESULT MMSYSERR_INVALHANDLE = 5;

constexpr uint32_t DRV_QUERYDEVICEINTERFACESIZE = 1;
constexpr uint32_t DRV_QUERYDEVICEINTERFACE = 2;

constexpr uint32_t CALLBACK_FUNCTION = 1; // both flags are ignored
constexpr uint32_t MIDI_IO_STATUS = 2;

// Messages of the callback, with its first and second value. Times are ms since midiInStart.
constexpr uint32_t MIM_DATA = 1;      // the short message, packed as for midiOutShortMsg; the time
constexpr uint32_t MIM_ERROR = 2;     // never sent here
constexpr uint32_t MIM_MOREDATA = 3;  // never sent here
constexpr uint32_t MIM_LONGDATA = 4;  // MIDIHDR*, full or at the end of a SysEx, no longer queued; the time
constexpr uint32_t MIM_LONGERROR = 5; // never sent here
constexpr uint32_t MIM_CLOSE = 6;     // the device went away while it was open
constexpr uint32_t MOM_DONE = 7;      // MIDIHDR* of midiOutLongMsg
constexpr uint32_t MOM_CLOSE = 8;     // the device went away while it was open

struct MIDICAPS
{
    char16_t name[256];
};

struct MIDIHDR
{
    uint8_t* data;
    uint32_t length, recorded, flags;
    uintptr_t user;
};

using MidiCallback = void (*) (uintptr_t handle, uint32_t message, uintptr_t instance, uintptr_t first,
                               uintptr_t second);

uint32_t midiInGetNumDevs();
uint32_t midiOutGetNumDevs();
MMRESULT midiInGetDevCapsW (uintptr_t id, MIDICAPS*, uint32_t size);
MMRESULT midiOutGetDevCapsW (uintptr_t id, MIDICAPS*, uint32_t size);

// DRV_QUERYDEVICEINTERFACESIZE: `first` points to the uint32_t that gets the size of the path in bytes.
// DRV_QUERYDEVICEINTERFACE: `first` points to a buffer of `second` bytes for the path in UTF-16.
// Every device has a path of its own.
MMRESULT midiInMessage (uintptr_t id, uint32_t message, uintptr_t first, uintptr_t second);
MMRESULT midiOutMessage (uintptr_t id, uint32_t message, uintptr_t first, uintptr_t second);

MMRESULT midiInOpen (HMIDIIN*, uint32_t id, MidiCallback, uintptr_t instance, uint32_t flags);
MMRESULT midiInGetID (HMIDIIN, uint32_t* id);
MMRESULT midiInPrepareHeader (HMIDIIN, MIDIHDR*, uint32_t size);
MMRESULT midiInUnprepareHeader (HMIDIIN, MIDIHDR*, uint32_t size);
MMRESULT midiInAddBuffer (HMIDIIN, MIDIHDR*, uint32_t size); // belongs to the layer until it comes back
MMRESULT midiInStart (HMIDIIN);                              // no data before, and the time starts at 0
MMRESULT midiInStop (HMIDIIN);
MMRESULT midiInReset (HMIDIIN); // gives every queued buffer back with 0 bytes
MMRESULT midiInClose (HMIDIIN); // also with buffers still queued
MMRESULT midiInGetErrorTextW (MMRESULT, char16_t* text, uint32_t size);

MMRESULT midiOutOpen (HMIDIOUT*, uint32_t id, MidiCallback, uintptr_t instance, uint32_t flags);
MMRESULT midiOutGetID (HMIDIOUT, uint32_t* id);
MMRESULT midiOutShortMsg (HMIDIOUT, uint32_t message); // byte 1 + byte 2 x 256 + byte 3 x 65536
MMRESULT midiOutPrepareHeader (HMIDIOUT, MIDIHDR*, uint32_t size);
MMRESULT midiOutUnprepareHeader (HMIDIOUT, MIDIHDR*, uint32_t size);
// After success exactly one MOM_DONE, perhaps before the call returns; after a failure none.
MMRESULT midiOutLongMsg (HMIDIOUT, MIDIHDR*, uint32_t size);
MMRESULT midiOutClose (HMIDIOUT); // every outstanding MOM_DONE has come when it returns
MMRESULT midiOutGetErrorTextW (MMRESULT, char16_t* text, uint32_t size);

namespace platform
{

// Whether a JACK server is there. Without one there are no devices, and nobody sees the virtual ports.
bool hasMidiServer();

} // namespace platform
