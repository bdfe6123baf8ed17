#include "transports/rtpmidi/UdpPortPair.h"

#include "foundation/ApplicationSettings.h"
#include "transports/common/RememberedPort.h"

namespace Tr
{

using Tarv::BNetAddress;
using Tarv::BSocketUDP;
using Tarv::BString;

UdpPortPair::UdpPortPair (BSocketUDP::Listener& socketListener) : listener (socketListener)
{
    for (auto* socket : { &control, &data })
    {
        socket->setDualStack (true);
        socket->setReceiveBufferSize (1 << 20); // Nothing is sent twice: what overflows is lost.
    }
}

bool UdpPortPair::openAt (int port)
{
    constexpr int lastPort = 65535;
    control.close (true);
    data.close (true);
    control.setLocalAddress (BNetAddress::anyIPv6.withPort (static_cast<uint16_t> (port)));
    if (control.open() != BSocketUDP::ok || getControlPort() >= lastPort)
        return false;
    data.setLocalAddress (toDataPort (BNetAddress::anyIPv6.withPort (control.getLocalAddress().port())));
    return data.open() == BSocketUDP::ok;
}

bool UdpPortPair::open (const BString& settingsSection, const BString& name, int defaultPort,
                        const BString& socketName)
{
    constexpr int mostAttempts = 20;
    if (isOpening.exchange (true))
        return false;
    control.setName (socketName + ": " + name);
    data.setName (socketName + " data: " + name);
    control.setListener (&listener);
    data.setListener (&listener);

    auto* const settings = Tarv::ApplicationSettings::getExisting();
    auto* const section = settings == nullptr ? nullptr : settings->getSection (settingsSection);
    const auto key = "LastPort." + name;
    const int stored = section == nullptr ? defaultPort : section->getInt (key, defaultPort);
    storedPort = stored;
    bool isDone = isOpen();
    for (int i = 0; i < mostAttempts && ! isDone; ++i)
        isDone = openAt (i == 0 && stored > 0 && stored < 65535 ? stored : 0);
    if (! isDone)
        close (false);
    else
    {
        if (getControlPort() != stored)
            tellOfOtherPort (stored, getControlPort());
        if (section != nullptr && getControlPort() != section->getInt (key, 0))
            section->setInt (key, getControlPort());
    }
    isOpening = false;
    return isDone;
}

void UdpPortPair::close (bool wait)
{
    control.setListener (nullptr);
    data.setListener (nullptr);
    control.close (wait);
    data.close (wait);
}

bool UdpPortPair::send (const BNetAddress& to, std::span<const uint8_t> bytes, bool onDataPort)
{
    auto& socket = onDataPort ? data : control;
    return socket.send (onDataPort ? toDataPort (to) : to, bytes.data(), static_cast<int> (bytes.size()))
           == BSocketUDP::ok;
}

} // namespace Tr
