#pragma once

#include <cstdint>

// Virtual MIDI ports, which every other program can play to and listen to. The table of ports lives in
// this process, and its ports end with it. Texts are UTF-8; a name has at most 80 bytes, longer ones are
// refused. The rules for callbacks and handles are those of winmm.h.

// One port. The texts end with a NUL unless they fill their field.
struct ZMIDI_PORT
{
    uint32_t header; // set to ZMIDI_PORT_HEADER before every call
    uint32_t kind;   // 1 IN side, 2 OUT side, 3 both
    char bus[27];
    char inName[81];     // other programs read this side, we send to it
    char outName[81];    // other programs write to this side, we receive from it
    char identifier[39]; // unique; it never changes and rises with each new port, and so does the number
    uint32_t number;
};

static_assert (sizeof (ZMIDI_PORT) == 240);

constexpr uint32_t ZMIDI_PORT_HEADER = 0x02000000;

// Codes of the calls below; 0 is success.
constexpr int ZMIDI_PORT_GONE = 3;
constexpr int ZMIDI_PORT_IN_USE = 9;

constexpr int ZMIDI_SEND = 1;
constexpr int ZMIDI_RECEIVE = 2;

using ZMIDI_HANDLE = uintptr_t;

// Runs on the thread "MIDI". The data is valid during the call; SysEx may come in pieces.
using ZMIDI_CALLBACK = void (*) (uintptr_t ignored, const uint8_t* data, uint32_t length, void* context);

int ZMIDI_GetVersion();
int ZMIDI_IsBusInstalled();               // not 0: ports can be made
int ZMIDI_GetPortCount (const char* bus); // ports of all kinds, indexes from 0
int ZMIDI_GetPortInfo (const char* bus, int index, ZMIDI_PORT*);
int ZMIDI_GetPortIndexByName (const char* bus, const char* name); // the first with that name on a side, or -1
// Appends a port. One name may be empty. A name that the same side of another port has is refused.
int ZMIDI_AddPort (const char* bus, const char* inName, const char* outName, int flags);
// Later ports move down by one. Open handles of the port die: no callback starts any more, and only
// ZMIDI_Disconnect waits for one that is running.
int ZMIDI_RemovePort (const char* bus, int index);
int ZMIDI_Connect (const char* bus, int index, int direction, ZMIDI_CALLBACK, void* context, ZMIDI_HANDLE*);
int ZMIDI_Disconnect (ZMIDI_HANDLE, int direction);                  // 0 also for a handle that died
int ZMIDI_Send (ZMIDI_HANDLE, const uint8_t* data, uint32_t length); // copies the data
const char* ZMIDI_GetErrorString (int code);                         // null for an unknown code

namespace platform
{

// Whether any of the calls above may be made.
bool hasZmidiLibrary();

} // namespace platform
