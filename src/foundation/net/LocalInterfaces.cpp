#include "foundation/net/LocalInterfaces.h"

#include <algorithm>
#include <vector>

namespace Tarv
{

namespace
{

BNetAddress toAddress (const sockaddr_storage& record)
{
    return BNetAddress (reinterpret_cast<const sockaddr*> (&record));
}

} // namespace

bool getAdapterAddresses (BList<BNetAddress>& out, bool includeIPv6)
{
    out.clear();
    std::vector<platform::InterfaceAddress> interfaces;
    if (! initNetwork() || ! platform::listInterfaces (interfaces))
        return false;

    for (const auto& entry : interfaces)
        if (const auto address = toAddress (entry.address);
            ! entry.isLoopback && (address.isIPv4() || includeIPv6))
            out.add (address);
    return true;
}

void getInterfaceList (BList<BNetAddress>& broadcasts, BList<BNetAddress>* netmasks)
{
    broadcasts.clear();
    if (netmasks != nullptr)
        netmasks->clear();
    std::vector<platform::InterfaceAddress> interfaces;
    if (! initNetwork() || ! platform::listInterfaces (interfaces))
        return;

    for (const auto& entry : interfaces)
    {
        const auto address = toAddress (entry.address);
        if (! address.isIPv4() || ! entry.canBroadcast || entry.isLoopback)
            continue;
        const auto netmask = toAddress (entry.netmask).ipv4();
        broadcasts.add (BNetAddress (address.ipv4() | ~netmask, 0));
        if (netmasks != nullptr)
            netmasks->add (BNetAddress (netmask, 0));
    }
}

bool isOwnAddress (const BNetAddress& address, bool whenUnknown)
{
    BList<BNetAddress> own;
    if ((address.ipv4() >> 24) == IN_LOOPBACKNET || address.isLoopback())
        return true;
    if (! getAdapterAddresses (own, true))
        return whenUnknown;
    return std::any_of (own.begin(), own.end(),
                        [&] (const BNetAddress& one) { return one.sameHost (address); });
}

bool isInOwnNetwork (const BNetAddress& address)
{
    std::vector<platform::InterfaceAddress> interfaces;
    if (! address.isIPv4() || ! initNetwork() || ! platform::listInterfaces (interfaces))
        return false;
    return std::any_of (interfaces.begin(), interfaces.end(),
                        [&] (const platform::InterfaceAddress& entry)
                        {
                            const auto own = toAddress (entry.address), netmask = toAddress (entry.netmask);
                            const auto fixed = netmask.isIPv4() ? netmask.ipv4() : ~uint32_t{};
                            return own.isIPv4() && ((own.ipv4() ^ address.ipv4()) & fixed) == 0;
                        });
}

} // namespace Tarv
