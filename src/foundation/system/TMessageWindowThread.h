#pragma once

#include "foundation/BString.h"
#include "platform/messages.h"

namespace Tarv
{

// Receives the messages of one hidden window. All calls come on the thread of the hidden windows.
class TWndMessageListener
{
public:
    virtual ~TWndMessageListener();

    // Once after the window was made, perhaps before createWindow has returned, and again whenever
    // somebody posts TMessageWindowThread::readyMessage to it, to have code run on that thread.
    virtual void onWindowReady (platform::MessageWindow window);

    // `handled` is 0 at first; a message that the listener leaves so is dropped.
    virtual void onWindowMessage (platform::MessageWindow window, uint32_t message, uintptr_t detail,
                                  intptr_t extra, int32_t& handled) = 0;
};

// The thread of all hidden windows, through which the system's notices reach the program. It starts with
// the first window and ends with the last. Any thread may make and destroy windows, this one too.
class TMessageWindowThread
{
public:
    // As message and as extra: the listener gets onWindowReady.
    static constexpr uint32_t readyMessage = 2246;

    // Null only when the system refuses the thread.
    static platform::MessageWindow createWindow (TWndMessageListener* listener, const BString& name);

    // Afterwards the listener gets no further call. Waits up to 1000 ms for one that runs on the window
    // thread, so hold no lock that the listener takes.
    static void destroyWindow (platform::MessageWindow window);

private:
    static void run();
};

} // namespace Tarv
