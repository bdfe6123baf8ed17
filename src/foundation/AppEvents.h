#pragma once

#include "foundation/AutoDelete.h"
#include "foundation/BString.h"
#include "foundation/BStringList.h"
#include "foundation/ListenerList.h"

namespace Tarv
{

// Tells whoever cares about events of the program as a whole. Listeners are called newest first, on the
// thread of the sender, which is the message thread unless something else is said.
class AppEvents : public AutoDelete
{
public:
    class Listener
    {
    public:
        virtual ~Listener();

        virtual void suspended (AppEvents*) {}

        virtual void resumed (AppEvents*) {}

        // The computer may have other addresses. On the thread "System".
        virtual void networkChanged (AppEvents*) {}

        // Who knows an argument removes it from the list.
        virtual void commandLine (AppEvents*, BStringList& /*arguments*/) {}

        // The answer to a request, empty when it is unknown. Nothing calls this yet.
        virtual BString query (AppEvents*, const BString& /*request*/) { return {}; }
    };

    static AppEvents* getInstance();
    static AppEvents* getExisting();

    ~AppEvents() override;

    void addListener (Listener* listener);
    void removeListener (Listener* listener);

    // These send nothing when nobody ever registered.
    static void sendSuspended();
    static void sendResumed();
    static void sendNetworkChanged();

    // What is left in the list afterwards is unknown to everybody.
    static void sendCommandLine (BStringList& arguments);

private:
    ListenerList<Listener> listeners;
};

} // namespace Tarv
