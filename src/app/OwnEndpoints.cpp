#include "app/OwnEndpoints.h"

#include "foundation/InstanceId.h"
#include "foundation/Singleton.h"
#include "midi/master/KsMasterBase.h"
#include "platform/lock.h"
#include "qtmnp/hub/NetMidiManagerImpl.h"
#include "transports/netmidi2/M2NetClientFactory.h"
#include "transports/netmidi2/M2NetHostFactory.h"
#include "transports/rtpmidi/RtpMidiClientFactory.h"
#include "transports/rtpmidi/RtpMidiHostFactory.h"

#include <utility>

using namespace Tr;

static constinit Tarv::Singleton<OwnEndpoints> theEndpoints{ "OwnEndpoints" };

OwnEndpoints* OwnEndpoints::getInstance()
{
    return theEndpoints.get();
}

// Remembered guests belong to endpoints that may not exist yet. This gives these endpoints their new names.
static void renameEndpointsOfGuests (const NetMIDIFactoryBase& hosts, const Tarv::BString& former,
                                     const Tarv::BString& name)
{
    for (const auto& guest : hosts.getDevices())
    {
        const Lock hold (guest->lock);
        if (const auto known = guest->local.getOwnName();
            known == former || known.startsWith ((former + ":").c_str()))
            guest->local.name = guest->local.displayName = name + known.substring (former.length());
    }
}

OwnEndpoints::OwnEndpoints() : formerName (NetMidiManagerImpl::getInstance()->getLocalIdentity().name)
{
    KsMasterBase::addMasterListener (this);
    NetMidiManagerImpl::getInstance()->connectionListeners.add (this);
}

OwnEndpoints::~OwnEndpoints()
{
    theEndpoints.deleted (this);
    KsMasterBase::removeMasterListener (this);
    if (auto* const manager = NetMidiManagerImpl::getExisting())
        manager->connectionListeners.remove (this);
}

void OwnEndpoints::beforeStartup()
{
    auto* const manager = NetMidiManagerImpl::getInstance();
    const auto name = manager->getLocalIdentity().name;

    auto* const clients = M2NetClientFactory::getInstance();
    clients->virtualPortsDefault = true;
    clients->setLocalEndpointName (name);
    auto* const hosts = M2NetHostFactory::getInstance();
    hosts->virtualPortsDefault = true;
    hosts->getOrCreateHost (M2NetHost::mainHost, name, getProductInstanceId(), true);

    auto* const rtpClients = RtpMidiClientFactory::getInstance();
    rtpClients->virtualPortsDefault = true;
    rtpClients->setLocalEndpointName (name);
    auto* const rtpHosts = RtpMidiHostFactory::getInstance();
    rtpHosts->virtualPortsDefault = true;
    rtpHosts->getOrCreateHost (name);
}

// Called when the user has chosen whether to accept all connections. The choice holds for all protocols.
void OwnEndpoints::allConnectionsAllowed (bool areAllowed)
{
    M2NetHostFactory::getInstance()->setAllowAllConnections (areAllowed);
    RtpMidiHostFactory::getInstance()->setAllowAllConnections (areAllowed);
}

void OwnEndpoints::localIdentityChanged()
{
    const auto name = NetMidiManagerImpl::getInstance()->getLocalIdentity().name;
    const auto former = std::exchange (formerName, name);
    M2NetClientFactory::getInstance()->setLocalEndpointName (name);
    if (const auto host = M2NetHostFactory::getInstance()->findMainHost())
        host->setName (name);
    else
        renameEndpointsOfGuests (*M2NetHostFactory::getInstance(), former, name);
    RtpMidiClientFactory::getInstance()->setLocalEndpointName (name);
    if (const auto host = RtpMidiHostFactory::getInstance()->findMainHost())
        host->setName (name);
    else
        renameEndpointsOfGuests (*RtpMidiHostFactory::getInstance(), former, name);
}
