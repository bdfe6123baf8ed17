#include "transports/netmidi2/M2NetHost.h"

#include "foundation/BLogger.h"
#include "foundation/ErrorMessageCallback.h"
#include "foundation/InstanceId.h"
#include "foundation/Random.h"
#include "foundation/Utf8.h"
#include "transports/common/RememberedPort.h"
#include "transports/netmidi2/M2NetHostDevice.h"
#include "transports/netmidi2/M2NetHostFactory.h"

#include <algorithm>
#include <chrono>
#include <thread>

// An endpoint's names, its start and end, and its announcement. What it receives: M2NetHostReceiving.cpp
namespace Tr
{

using Tarv::BNetAddress;
using Tarv::BSocketUDP;
using Tarv::BString;

namespace
{

constexpr auto serviceType = "_midi2._udp", suffixKey = "mDNSRandomSuffix";
constexpr int longestServiceName = 63;

// Shared by all hosts, so that the names of two computers differ although their endpoints have one name.
BString getSuffix (const BString& settingsSection)
{
    auto* const settings = Tarv::ApplicationSettings::getExisting();
    auto suffix = settings == nullptr ? BString() : settings->getString (settingsSection, suffixKey);
    if (! suffix.isEmpty())
        return suffix;
    for (int i = 0; i < 3; ++i)
    {
        suffix += static_cast<char> ('0' + Tarv::randomRange (0, 9));
        suffix += static_cast<char> ('a' + Tarv::randomRange (0, 25));
    }
    if (settings != nullptr)
        settings->getSection (settingsSection)->setString (suffixKey, suffix);
    return suffix;
}

} // namespace

M2NetHost::M2NetHost (M2NetHostFactory& ownFamily, Kind kindOfHost, const BString& endpointName,
                      const BString& productInstanceId) :
    kind (kindOfHost),
    family (ownFamily),
    ownInstanceId (productInstanceId),
    name (endpointName),
    socket ("UDP Socket")
{
}

M2NetHost::~M2NetHost()
{
    setExposed (false);
    socket.setListener (nullptr);
    socket.close (true);
}

//--- Names

BString M2NetHost::getName() const
{
    const std::lock_guard hold (lock);
    return name;
}

BString M2NetHost::getProductInstanceId() const
{
    return ownInstanceId.isEmpty() ? Tr::getProductInstanceId() : ownInstanceId;
}

void M2NetHost::setServiceNameBase (const BString& base)
{
    const std::lock_guard hold (lock);
    serviceNameBase = base;
    serviceName.clear();
}

void M2NetHost::setName (const BString& newName)
{
    if (getName() == newName)
        return;
    const bool wasExposed = exposed;
    setExposed (false);
    {
        const std::lock_guard hold (lock);
        name = newName;
        serviceName.clear();
    }
    family.onHostChanged (*this);
    if (wasExposed)
        setExposed (true);
}

// One label of a name holds 63 bytes. A name that others have becomes another one by itself.
BString M2NetHost::getServiceName()
{
    BString base;
    {
        const std::lock_guard hold (lock);
        if (! serviceName.isEmpty())
            return serviceName;
        base = serviceNameBase.isEmpty() ? name : serviceNameBase;
    }
    auto end =
        BString ("tarvnet") + (kind == directHost ? "-direct-" : "-") + getSuffix (family.settingsSection);
    if (const int position = family.hosts.positionOf (this); position >= 0)
        end += BString::format ("-%d", position);

    BString text;
    for (const char c : base.view())
        if (static_cast<uint8_t> (c) > 0x20 && c != '.')
            text += c >= 'A' && c <= 'Z' ? static_cast<char> (c + 32) : c;
    text = Tarv::cutUtf8 (text, longestServiceName - 1 - end.length());
    const std::lock_guard hold (lock);
    serviceName = text.isEmpty() ? end : text + "-" + end;
    return serviceName;
}

//--- Running

int M2NetHost::openSocket()
{
    socket.setListener (this);
    socket.setName ("M2Net UDP Host: " + getName());
    return openRememberedPort (socket, family.settingsSection, getName());
}

bool M2NetHost::start()
{
    if (port != 0)
        return true;
    port = openSocket();
    if (port == 0)
    {
        Tarv::logError ("NetMIDI2: Host %s: cannot bind local UDP port", getName().c_str());
        return false;
    }
    Tarv::logInfo ("NetMIDI2: Host '%s': started, listening on UDP port %d.", getName().c_str(), port.load());
    return true;
}

void M2NetHost::stop (uint32_t reason)
{
    const auto sessions = bindings.getSessions();
    for (const auto& session : sessions)
        if (! session->deleted)
        {
            session->disconnect (false, reason, {});
            if (reason < NetMIDIDeviceBase::thresholdPending)
                session->forget();
        }
    setExposed (false);
    if (port.exchange (0) == 0)
        return;
    if (! sessions.empty())
        std::this_thread::sleep_for (std::chrono::milliseconds (20)); // for the last datagrams
    for (const auto& session : sessions)
        session->stopWaiting();
    socket.setListener (nullptr);
    socket.close (false);
    Tarv::logInfo ("NetMIDI2: Host '%s': stopped.", getName().c_str());
}

void M2NetHost::setExposed (bool on)
{
    const auto ownName = getName();
    if (on && port != 0 && family.isDiscoverable())
    {
        auto* const mdns = MDNS::getInstance();
        mdns->addListener (this); // It runs while somebody listens.
        MDNSServiceDescriptor service (getServiceName(), serviceType, port);
        service.txt["UMPEndpointName"] = M2Net::cutEndpointName (ownName);
        service.txt["ProductInstanceId"] = getProductInstanceId();
        mdns->publishService (service);
        exposed = true;
        Tarv::logInfo ("NetMIDI2: Host '%s': exposed on mDNS (ProductInstanceId=%s, ServiceName=%s, Port=%d)",
                       ownName.c_str(), getProductInstanceId().c_str(), service.name.c_str(), port.load());
    }
    else if (exposed.exchange (false))
        if (auto* const mdns = MDNS::getExisting())
        {
            if (mdns->unpublishService (port, serviceType))
                Tarv::logInfo ("NetMIDI2: Host '%s': not exposed on mDNS anymore", ownName.c_str());
            mdns->removeListener (this);
        }
}

bool M2NetHost::sendDatagram (const BNetAddress& to, std::span<const uint8_t> datagram)
{
    return socket.send (to, datagram.data(), static_cast<int> (datagram.size())) == BSocketUDP::ok;
}

bool M2NetHost::send (const BNetAddress& to, std::span<const uint8_t> datagram)
{
    return port != 0 && sendDatagram (to, datagram);
}

void M2NetHost::dataReceived (BSocketUDP*, const uint8_t* data, int length, const BNetAddress& from)
{
    handleDatagram ({ data, static_cast<size_t> (length) }, from);
}

void M2NetHost::socketError (BSocketUDP*, int)
{
    stop (NetMIDIDeviceBase::networkError);
}

//--- Sessions

int M2NetHost::countConnected() const
{
    const auto sessions = bindings.getSessions();
    return static_cast<int> (std::count_if (sessions.begin(), sessions.end(),
                                            [] (const auto& session) { return session->isConnected(); }));
}

void M2NetHost::bind (const std::shared_ptr<M2NetHostDevice>& session,
                      const Tarv::BList<BNetAddress>& addresses)
{
    for (const auto& address : addresses)
        Tarv::logInfo ("NetMIDI2: Host '%s': add host IP for client '%s': %s", getName().c_str(),
                       session->getRemote().getPlainName().c_str(), address.toDisplayString (0).c_str());
    bindings.unbind (session.get());
    for (const auto& displaced : bindings.bind (session, addresses))
        displaced->markDeleted();
}

void M2NetHost::unbind (M2NetHostDevice& session)
{
    bindings.unbind (&session);
    if (! session.isWanted())
        return session.markDeleted();
    const NetMIDIDeviceBase::ChangeBatch batch (session);
    session.setAddresses ({});
    session.reportPresence (false);
}

} // namespace Tr
