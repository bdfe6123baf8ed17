/*
 * Describes a service and converts it from and to the form that the platform layer uses. Services
 * of this computer start with its own host name and no addresses; found ones bring their addresses
 * along, sorted by preference.
 */
#include "netmidi/mdns/MDNSServiceDescriptor.h"

#include "foundation/net/BHostName.h"
#include "platform/local_services.h"

#include <algorithm>

namespace Tr
{

using Tarv::BNetAddress;
using Tarv::BString;

MDNSServiceDescriptor::MDNSServiceDescriptor (const BString& instanceName, const BString& type,
                                              int servicePort) :
    name (instanceName),
    serviceType (type),
    hostName (Tarv::getLocalHostName()),
    port (servicePort)
{
}

// Each address gets the port of the service, so it can be used as a destination as it is.
MDNSServiceDescriptor::MDNSServiceDescriptor (const platform::LocalService& found) :
    name (found.name.c_str()),
    serviceType (found.type.c_str()),
    hostName (found.host.c_str()),
    port (found.port)
{
    for (const auto& [key, value] : found.texts)
        txt[key.c_str()] = value.c_str();
    for (const auto& address : found.addresses)
        addresses.add (BNetAddress (address, found.port));
    std::stable_sort (addresses.begin(), addresses.end(),
                      [] (const BNetAddress& one, const BNetAddress& other)
                      { return one.comparePreference (other) < 0; });
}

// The addresses are not passed on. The port is cut to 16 bits, so it must be between 0 and 65535.
platform::LocalService MDNSServiceDescriptor::toLocalService() const
{
    platform::LocalService service;
    service.name = name.c_str();
    service.type = serviceType.c_str();
    service.host = hostName.c_str();
    service.port = static_cast<uint16_t> (port);
    for (const auto& [key, value] : txt)
        service.texts[key.c_str()] = value.c_str();
    return service;
}

// Leaves out what is missing. A full text looks like this: 'Studio Host' _midi2._udp port=5004 on
// studio endpoint='Main', then a colon and the addresses, separated by commas.
BString MDNSServiceDescriptor::toString() const
{
    auto text = "'" + (name.isEmpty() ? BString ("(none)") : name) + "' " + serviceType;
    if (port > 0)
        text += BString::format (" port=%d", port);
    if (! hostName.isEmpty())
        text += " on " + hostName;
    if (const auto endpoint = txtValue ("UMPEndpointName"); ! endpoint.isEmpty())
        text += " endpoint='" + endpoint + "'";
    auto separator = ": ";
    for (const auto& address : addresses)
    {
        text += separator + address.toNumericString();
        separator = ", ";
    }
    return text;
}

// A key with an empty value can't be told from a missing one.
BString MDNSServiceDescriptor::txtValue (const char* key) const
{
    const auto found = txt.find (key);
    return found == txt.end() ? BString() : found->second;
}

bool MDNSServiceDescriptor::resolveAddresses (Tarv::BList<BNetAddress>& list, bool withIPv6) const
{
    // The list must not be the member addresses of this object, which would be emptied before it
    // is read. The order is kept, so the preferred address stays first.
    list.clear();
    for (const auto& address : addresses)
        if (address.isIPv4() || withIPv6)
            list.add (address);
    return ! list.isEmpty();
}

} // namespace Tr
