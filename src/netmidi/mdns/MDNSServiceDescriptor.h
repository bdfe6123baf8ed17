#pragma once

#include "foundation/BList.h"
#include "foundation/BString.h"
#include "foundation/net/BNetAddress.h"

#include <map>

namespace platform
{

struct LocalService;

}

namespace Tr
{

// A service on the network: one that this computer announces, or one that was found. A value type.
class MDNSServiceDescriptor
{
public:
    MDNSServiceDescriptor() = default;

    // A service of this computer. Fill in txt, then hand it to MDNS::publishService.
    MDNSServiceDescriptor (const Tarv::BString& instanceName, const Tarv::BString& type, int servicePort);

    explicit MDNSServiceDescriptor (const platform::LocalService& found);

    platform::LocalService toLocalService() const;

    Tarv::BString name;        // "Studio Host"
    Tarv::BString serviceType; // "_midi2._udp"
    Tarv::BString hostName;    // without ".local"
    int port = 0;
    std::map<Tarv::BString, Tarv::BString> txt;
    Tarv::BList<Tarv::BNetAddress> addresses; // of a service that was found, the preferred one first

    Tarv::BString toString() const; // for the log

    // The value of a TXT key; empty if it is missing.
    Tarv::BString txtValue (const char* key) const;

    // Replaces the list by the addresses of the service. If `withIPv6` is false, only IPv4 addresses are
    // included. Returns false if the list is empty afterwards.
    bool resolveAddresses (Tarv::BList<Tarv::BNetAddress>& list, bool withIPv6) const;
};

} // namespace Tr
