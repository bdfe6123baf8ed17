#pragma once

#include "foundation/BString.h"
#include "foundation/ListenerList.h"
#include "midi/master/KsMasterListener.h"

namespace Tr
{

// What the lower folders know of the application master. The public functions are thread-safe, with or
// without a master. The master derives from this class, and only it sets the values.
class KsMasterBase
{
public:
    enum Phase
    {
        noMaster,
        started,
        settingsRead,
        running,
        projectRunning,
        shutdown
    };

    // A listener is in the list once, and may be added before there is a master. After a master has ended,
    // both functions do nothing until the next one starts. Removal may wait for a running call, so hold no
    // lock.
    static void addMasterListener (KsMasterListener* listener);
    static void removeMasterListener (KsMasterListener* listener);

    static Phase phase();
    static bool isShuttingDown();

    // The file of the project that is open or being opened; empty if there is none.
    static Tarv::BString getProjectFile();
    static bool hasProject();

    static bool isVerbose();

    // The folder in which the current commands were typed. Their file names are relative to it. Accessed only
    // by functions that execute commands.
    static inline Tarv::BString commandFolder;

    // Sends the text to every receiver of messages. Kinds: 0 details and 1 information, both only while
    // verbose; 2 error; 3 always shown.
    static void reportMessage (const Tarv::BString& text, int kind);

    KsMasterBase (const KsMasterBase&) = delete;
    KsMasterBase& operator= (const KsMasterBase&) = delete;

protected:
    KsMasterBase();
    virtual ~KsMasterBase(); // forgets all listeners

    static void setPhase (Phase phase);
    static void setShuttingDown (bool shuttingDown);
    static void setProjectFile (const Tarv::BString& fileName);
    static void setVerbose (bool verbose);

    // Calls `function` (KsMasterListener&) for every listener, the newest first.
    template <typename Function>
    static void callMasterListeners (Function&& function)
    {
        masterListeners().callNewestFirst (function);
    }

private:
    static Tarv::ListenerList<KsMasterListener>& masterListeners();
};

} // namespace Tr
