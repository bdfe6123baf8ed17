#pragma once

#include "foundation/AutoDelete.h"
#include "foundation/BString.h"
#include "foundation/BTimer.h"
#include "foundation/ListenerList.h"

namespace Tarv
{

// The system's name for this computer without its domain. Empty when there is none that others could use:
// "localhost" and names with brackets don't count.
BString readSystemHostName();

// The same, but read at most every 8 seconds, or every second with `force`. After 30 seconds without a
// usable name it is "unknown". Any thread may ask.
BString getLocalHostName (bool force = false);

// Tells its listeners when the name of this computer has changed, on the timer thread. The newest listener
// is called first. The system tells nobody, so it is asked every 8 seconds while there are listeners.
class BHostName : public AutoDelete, public BTimer::Listener
{
public:
    class Listener
    {
    public:
        virtual ~Listener() = default;
        virtual void hostNameChanged (const BString& name) = 0;
    };

    static BHostName* getInstance();
    static BHostName* getExisting();

    BHostName();
    ~BHostName() override;

    void addListener (Listener*);
    void removeListener (Listener*);

    void onTimer (BTimer*) override;

private:
    friend BString getLocalHostName (bool force);
    void nameWasRead (bool changed, bool undecided);

    ListenerList<Listener> listeners;
    BTimer fireListeners;
    BTimer lookAgain;
};

} // namespace Tarv
