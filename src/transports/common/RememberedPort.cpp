#include "transports/common/RememberedPort.h"

#include "foundation/ApplicationSettings.h"
#include "foundation/ErrorMessageCallback.h"
#include "netmidi/peers/ServiceName.h"
#include "netmidi/settings/OwnPort.h"

namespace Tr
{

using Tarv::BNetAddress;
using Tarv::BSocketUDP;

bool isPortOfOwnProtocol (int port)
{
    return port == qtmnp::wantedPort;
}

int openRememberedPort (BSocketUDP& socket, const Tarv::BString& settingsSection, const Tarv::BString& name,
                        bool keepsPortWithNewName)
{
    auto* const settings = Tarv::ApplicationSettings::getExisting();
    auto* const section = settings == nullptr ? nullptr : settings->getSection (settingsSection);
    const Tarv::BString begin = "LastPort.", key = begin + name;
    if (keepsPortWithNewName && section != nullptr && ! section->has (key))
        for (const auto& [former, port] : section->getAll())
            if (former.startsWith (begin.c_str()) && portOf (former).isEmpty() && section->remove (former))
                section->setString (key, port);
    const int last = section == nullptr ? 0 : section->getInt (key, 0);
    const int stored = isPortOfOwnProtocol (last) ? 0 : last;

    // Large, so that no datagram is lost when a listener is busy for a moment.
    constexpr int receiveBuffer = 1 << 20;
    const auto open = [&] (int port)
    {
        socket.setLocalAddress (BNetAddress::anyIPv6.withPort (static_cast<uint16_t> (port)));
        return socket.open() == BSocketUDP::ok;
    };
    const auto openAny = [&]
    {
        if (! open (0))
            return false;
        int port = socket.getLocalAddress().port();
        if (! isPortOfOwnProtocol (port))
            return true;
        socket.close (true);
        while (++port <= 65535)
            if (open (port))
                return true;
        return false;
    };
    socket.setDualStack (true);
    socket.setReceiveBufferSize (receiveBuffer);
    if (! (stored > 0 && stored <= 65535 && open (stored)) && ! openAny())
        return 0;
    const int port = socket.getLocalAddress().port();
    if (section != nullptr && port != stored)
    {
        tellOfOtherPort (stored, port);
        section->setInt (key, port);
    }
    return port;
}

void tellOfOtherPort (int wantedPort, int usedPort)
{
    if (wantedPort > 0)
        Tarv::logWarning ("Another program has UDP port %d, so this one uses port %d.", wantedPort, usedPort);
}

} // namespace Tr
