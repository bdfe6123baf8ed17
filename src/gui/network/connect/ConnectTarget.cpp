#include "gui/network/connect/ConnectTarget.h"

#include "netmidi/mixer/AHMIDIFactory.h"
#include "netmidi/mixer/MixerDiscovery.h"
#include "netmidi/peers/NetworkProtocol.h"
#include "qtmnp/hub/NetMidiManagerImpl.h"
#include "transports/netmidi2/M2NetClientFactory.h"
#include "transports/netmidi2/M2NetHostFactory.h"
#include "transports/rtpmidi/RtpMidiClientFactory.h"
#include "transports/rtpmidi/RtpMidiHostFactory.h"

using Tarv::BNetAddress;
using Tarv::BString;
using Tr::NetMidiManagerImpl;

namespace
{

class OwnProtocolTarget : public ConnectTarget
{
public:
    Answer add (const BNetAddress& address, const BString&) override
    {
        auto* manager = NetMidiManagerImpl::getInstance();
        host = address.port() != 0 ? address : address.withPort (static_cast<uint16_t> (manager->getPort()));
        if (manager->getDirectory()->hasUnicastHost (host))
            return Answer::known;
        return manager->getDirectory()->addUnicastHost (host) ? Answer::added : Answer::known;
    }

    Progress getProgress() const override
    {
        return NetMidiManagerImpl::getInstance()->getDirectory()->hasPeerFrom (host) ? Progress::found
                                                                                     : Progress::waiting;
    }

    void undo() override
    {
        if (auto* manager = NetMidiManagerImpl::getExisting())
            manager->getDirectory()->removeUnicastHost (host);
    }

    void abandon() override { undo(); }

private:
    BNetAddress host;
};

// The device always stays in the list, where the user can remove it.
class DeviceTarget : public ConnectTarget
{
public:
    explicit DeviceTarget (Tr::NetMIDIFactoryBase& deviceFamily) : family (deviceFamily) {}

    Answer add (const BNetAddress& address, const BString&) override
    {
        if (address.port() == 0)
            return Answer::needsPort;
        if (const auto known = family.findDeviceByAddress (address); known != nullptr && known->isAvailable())
            return Answer::known;
        return family.addManualDevice (address, {}, {}) != nullptr ? Answer::added : Answer::refused;
    }

    Progress getProgress() const override { return Progress::found; }

private:
    Tr::NetMIDIFactoryBase& family;
};

class MixerTarget : public ConnectTarget
{
public:
    Answer add (const BNetAddress& address, const BString& remoteName) override
    {
        const auto place = address.port() != 0 ? address : address.withPort (Tr::MixerDiscovery::mixerPort);
        auto* family = Tr::AHMIDIFactory::getInstance();
        const auto known = family->findDeviceByAddress (place);
        if (known != nullptr && known->isAvailable())
            return Answer::known;
        wasWanted = known != nullptr && known->isWanted();
        device = family->addManualDevice (place, wasWanted ? BString() : remoteName, {});
        if (device == nullptr)
            return Answer::refused;
        device->connect();
        return Answer::added;
    }

    Progress getProgress() const override
    {
        return device->isConnected()    ? Progress::found
               : device->isConnecting() ? Progress::waiting
                                        : Progress::failed;
    }

    void keepTrying() override { device->setWanted (true); }

    void undo() override
    {
        if (wasWanted)
            return;
        const Tr::NetMIDIDeviceBase::ChangeBatch batch (*device);
        device->disconnectAndForget (Tr::NetMIDIDeviceBase::userDisconnected, {});
        device->markDeleted();
    }

private:
    std::shared_ptr<Tr::NetMIDIDeviceBase> device;
    // A wanted mixer keeps its name, because routes and projects refer to it, and stays in the list.
    bool wasWanted = false;
};

template <typename Factory>
int firstPort()
{
    const auto host =
        Factory::getInstance()->hosts.find ([] (const auto& candidate) { return candidate.getPort() > 0; });
    return host != nullptr ? host->getPort() : 0;
}

template <typename Factory>
std::unique_ptr<ConnectTarget> makeDeviceTarget()
{
    return std::make_unique<DeviceTarget> (*Factory::getInstance());
}

template <typename Target>
std::unique_ptr<ConnectTarget> make()
{
    return std::make_unique<Target>();
}

} // namespace

const std::vector<ConnectOption>& connectOptions()
{
    static const std::vector<ConnectOption> options = {
        { Tr::NetworkProtocol::own, false, make<OwnProtocolTarget>,
          [] { return NetMidiManagerImpl::getInstance()->getPort(); }, true },
        { Tr::NetworkProtocol::midi2, false, makeDeviceTarget<Tr::M2NetClientFactory>,
          firstPort<Tr::M2NetHostFactory> },
        { Tr::NetworkProtocol::rtpMidi, false, makeDeviceTarget<Tr::RtpMidiClientFactory>,
          firstPort<Tr::RtpMidiHostFactory> },
        { Tr::NetworkProtocol::mixers, true, make<MixerTarget>, nullptr },
    };
    return options;
}
