#include "transports/rtpmidi/RtpMidiHostFactory.h"

#include "foundation/CommandTable.h"
#include "foundation/ErrorMessageCallback.h"
#include "foundation/Singleton.h"
#include "midi/ports/TypeCodes.h"
#include "transports/rtpmidi/RtpMidiHostDevice.h"

namespace Tr
{

using Tarv::BString;

static constinit Tarv::Singleton<RtpMidiHostFactory> theHosts{ "RtpMidiHostFactory" };

RtpMidiHostFactory* RtpMidiHostFactory::getInstance()
{
    return theHosts.get();
}

RtpMidiHostFactory* RtpMidiHostFactory::getExisting()
{
    return theHosts.getExisting();
}

RtpMidiHostFactory::RtpMidiHostFactory() :
    RtpMidiFactoryBase ("RtpMidiHostFactory", "RTP-MIDI.Hosts", byLocalEndpoint, "rtph"),
    persistence (*this)
{
    setConfirmAlertId ("RtpMidiConfirm");
}

RtpMidiHostFactory::~RtpMidiHostFactory()
{
    theHosts.deleted (this);
    removeHosts();
    shutDown();
}

int32_t RtpMidiHostFactory::typeCode() const
{
    return TypeCode::RMDH;
}

BString RtpMidiHostFactory::typeName (bool isInput) const
{
    return isInput ? "RTP-MIDI Host IN" : "RTP-MIDI Host OUT";
}

std::shared_ptr<NetMIDIDeviceBase> RtpMidiHostFactory::createDevice()
{
    return std::make_shared<RtpMidiHostDevice> (*this);
}

bool RtpMidiHostFactory::Persistence::shouldAutoAccept (NetMIDIDeviceBase& device, bool& retry)
{
    return NetMIDIPersistence::shouldAutoAccept (device, retry)
           && ! static_cast<RtpMidiHostDevice&> (device).isNameInUse();
}

//--- Hosts

std::shared_ptr<RtpMidiHost> RtpMidiHostFactory::getOrCreateHost (const BString& name)
{
    if (auto host = hosts.findHost (name))
        return host;
    const auto made = std::make_shared<RtpMidiHost> (*this, name);
    const auto host = hosts.add (made);
    if (host != made)
        return host; // Another thread was faster.
    if (! host->start())
        Tarv::logError ("RTP-MIDI: cannot start the host '%s'.", name.c_str());
    if (isStarted())
        host->setExposed (true);
    return host;
}

std::shared_ptr<RtpMidiHost> RtpMidiHostFactory::findMainHost() const
{
    return hosts.find ([] (const RtpMidiHost&) { return true; });
}

void RtpMidiHostFactory::removeHosts()
{
    for (const auto& host : hosts.takeAll())
        host->stop (NetMIDIDeviceBase::powerDown);
}

void RtpMidiHostFactory::onHostChanged (RtpMidiHost& host)
{
    for (const auto& device : getDevices())
        if (auto& session = static_cast<RtpMidiHostDevice&> (*device); session.getHost().get() == &host)
            session.refreshLocalName();
}

void RtpMidiHostFactory::removeAllDevices()
{
    removeHosts();
    RtpMidiFactoryBase::removeAllDevices();
}

//--- Running. The hosts keep their ports, and leave invitations without an answer.

void RtpMidiHostFactory::startImpl()
{
    started = true;
    for (const auto& host : hosts.getAll())
        host->setExposed (true);
    persistence.start();
}

void RtpMidiHostFactory::stopImpl()
{
    for (const auto& host : hosts.getAll())
        host->setExposed (false);
    started = false;
}

void RtpMidiHostFactory::setDiscoverable (bool on)
{
    switchAndRestart ("Discoverable", on, false, "RTP-MIDI: expose via mDNS ");
}

void RtpMidiHostFactory::handleMasterCommand (Tarv::BStringList& arguments)
{
    RtpMidiFactoryBase::handleMasterCommand (arguments);
    Tarv::runCommands (arguments, { { commandPrefix + "EnableDiscoverable",
                                      {},
                                      "RTP-MIDI Host: shows this computer to others",
                                      [this] (const auto&) { setDiscoverable (true); } },
                                    { commandPrefix + "DisableDiscoverable",
                                      {},
                                      "RTP-MIDI Host: hides this computer from others",
                                      [this] (const auto&) { setDiscoverable (false); } },
                                    { commandPrefix + "AllowAll",
                                      {},
                                      "RTP-MIDI Host: lets everybody in without a question",
                                      [this] (const auto&) { setAllowAllConnections (true); } },
                                    { commandPrefix + "NotAllowAll",
                                      {},
                                      "RTP-MIDI Host: asks before it lets somebody in",
                                      [this] (const auto&) { setAllowAllConnections (false); } } });
}

} // namespace Tr
