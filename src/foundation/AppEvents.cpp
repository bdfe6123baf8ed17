#include "foundation/AppEvents.h"

#include "foundation/Singleton.h"

namespace Tarv
{

static constinit Singleton<AppEvents> theEvents{ "ApplicationEvents" };

AppEvents* AppEvents::getInstance()
{
    return theEvents.get();
}

AppEvents* AppEvents::getExisting()
{
    return theEvents.getExisting();
}

AppEvents::~AppEvents()
{
    theEvents.deleted (this);
}

AppEvents::Listener::~Listener()
{
    if (auto* events = getExisting())
        events->removeListener (this);
}

void AppEvents::addListener (Listener* listener)
{
    listeners.add (listener);
}

void AppEvents::removeListener (Listener* listener)
{
    listeners.remove (listener);
}

void AppEvents::sendSuspended()
{
    if (auto* events = getExisting())
        events->listeners.callNewestFirst ([=] (Listener& listener) { listener.suspended (events); });
}

void AppEvents::sendResumed()
{
    if (auto* events = getExisting())
        events->listeners.callNewestFirst ([=] (Listener& listener) { listener.resumed (events); });
}

void AppEvents::sendNetworkChanged()
{
    if (auto* events = getExisting())
        events->listeners.callNewestFirst ([=] (Listener& listener) { listener.networkChanged (events); });
}

void AppEvents::sendCommandLine (BStringList& arguments)
{
    auto* events = getInstance();
    events->listeners.callNewestFirst ([&] (Listener& listener)
                                       { listener.commandLine (events, arguments); });
}

} // namespace Tarv
