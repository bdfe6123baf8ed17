#pragma once

#include "foundation/BString.h"
#include "foundation/ListenerList.h"
#include "midi/master/KsMasterListener.h"

namespace Tr
{

// What the lower folders know of the application master. Any thread may call the public operations, with
// or without a master. The master derives from this class and alone sets the values.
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

    // A listener is in the list once, and may join before there is a master. Between the end of a master
    // and the start of the next both do nothing. Removal may wait for a running call: hold no lock.
    static void addMasterListener (KsMasterListener* listener);
    static void removeMasterListener (KsMasterListener* listener);

    static Phase phase();
    static bool isShuttingDown();

    // The file of the project that is open, or opens right now; empty when there is none.
    static Tarv::BString getProjectFile();
    static bool hasProject();

    static bool isVerbose();

    // In which the words were typed that are carried out now: names of files count from there. Only for those
    // who carry them out.
    static inline Tarv::BString commandFolder;

    // To every receiver of messages. Kinds: 0 details and 1 information, both only while verbose;
    // 2 error; 3 always shown.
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

    // Call `function` (KsMasterListener&) for every listener, the newest first.
    template <typename Function>
    static void callMasterListeners (Function&& function)
    {
        masterListeners().callNewestFirst (function);
    }

private:
    static Tarv::ListenerList<KsMasterListener>& masterListeners();
};

} // namespace Tr
