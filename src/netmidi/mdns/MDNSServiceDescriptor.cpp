#include "netmidi/mdns/MDNSServiceDescriptor.h"

#include "foundation/ErrorMessageCallback.h"
#include "foundation/net/BHostName.h"
#include "netmidi/mdns/MDNS.h"

#include <algorithm>

namespace Tr
{

using Tarv::BString;

MDNSServiceDescriptor::MDNSServiceDescriptor (const BString& instanceName, const BString& type,
                                              int servicePort) :
    name (instanceName),
    serviceType (type),
    hostName (Tarv::getLocalHostName()),
    port (servicePort),
    flags (FlagNew | FlagChanged)
{
    if (auto* mdns = MDNS::getExisting())
        mdns->notificationTimer.start();
}

BString MDNSServiceDescriptor::fullName() const
{
    return name + "." + serviceType + ".local";
}

BString MDNSServiceDescriptor::toString() const
{
    const auto ttl = has (FlagRemoved) ? 0 : ttlInfo.value_or (TtlInfo()).ttl;
    auto text = "'" + (name.isEmpty() ? BString ("(none)") : name) + "' " + serviceType;
    if (ttl != neverExpires)
        text += BString::format (" TTL=%d", ttl);
    if (port > 0)
        text += BString::format (" port=%d", port);
    if (! hostName.isEmpty())
        text += " on " + hostName;
    if (const auto endpoint = txtValue ("UMPEndpointName"); ! endpoint.isEmpty())
        text += " endpoint='" + endpoint + "'";

    Tarv::BList<Tarv::BNetAddress> addresses;
    if (const auto* mdns = MDNS::getExisting())
        mdns->getHostAddresses (hostName, addresses, 0, true);
    auto separator = ": ";
    for (const auto& address : addresses)
    {
        text += separator + address.toNumericString();
        separator = ", ";
    }
    return text;
}

BString MDNSServiceDescriptor::txtValue (const char* key) const
{
    const auto* element = txt.find (key);
    return element == nullptr ? BString() : element->value;
}

bool MDNSServiceDescriptor::resolveAddresses (Tarv::BList<Tarv::BNetAddress>& list, bool withIPv6) const
{
    if (port == 0)
        return false;
    MDNS::getInstance()->getHostAddresses (hostName, list, port, withIPv6);
    return ! list.isEmpty();
}

bool MDNSServiceDescriptor::setTxtRecords (const Tarv::BStringList& records)
{
    Tarv::BMap<BString, BString> values;
    for (const auto& record : records.list)
    {
        const auto equals = record.indexOf ("=");
        if (const auto key = record.substring (0, equals); ! key.isEmpty())
            values[key] = equals < 0 ? BString() : record.substring (equals + 1);
    }

    auto changed = false;
    for (const auto& element : values)
        changed |= txtValue (element.key.c_str()) != element.value;
    for (const auto& element : txt)
        changed |= ! values.contains (element.key);
    txt = values;
    if (changed)
        flags |= FlagChanged;
    return changed;
}

void MDNSServiceDescriptor::markRemoved (const char* reason)
{
    if (has (FlagRemoved))
        return;
    flags = (flags | FlagRemoved) & ~FlagChanged;
    if (reason[0] != 0)
        Tarv::logInfo ("mDNS%s: removed remote service '%s'", reason, name.c_str());
    if (ttlInfo)
        ttlInfo->ttl = 0;
    if (auto* mdns = MDNS::getExisting())
        mdns->notificationTimer.start();
}

bool MDNSServiceDescriptor::isComplete() const
{
    const auto* mdns = MDNS::getExisting();
    return ! has (FlagRemoved) && ! name.isEmpty() && ! serviceType.isEmpty() && ! hostName.isEmpty()
           && port > 0 && mdns != nullptr && mdns->hasHostAddresses (hostName)
           && (serviceType != "_midi2._udp"
               || (txt.contains ("UMPEndpointName") && txt.contains ("ProductInstanceId")));
}

bool MDNSServiceDescriptor::isExpired (int margin, int64_t now) const
{
    if (! ttlInfo || ttlInfo->ttl <= 0 || ttlInfo->ttl == neverExpires)
        return false;
    const auto lastSeen = std::max (ttlInfo->lastPtrTime, ttlInfo->lastSrvTime);
    const auto limit = std::max<int64_t> (ttlInfo->ttl * int64_t{ 1000 }, 20000);
    return lastSeen != 0 && now - lastSeen + margin >= limit;
}

MDNSServiceDescriptor::TtlInfo& MDNSServiceDescriptor::makeTtlInfo()
{
    if (! ttlInfo)
        ttlInfo.emplace();
    return *ttlInfo;
}

} // namespace Tr
