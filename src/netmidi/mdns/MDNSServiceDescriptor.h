#pragma once

#include "foundation/BList.h"
#include "foundation/BMap.h"
#include "foundation/BString.h"
#include "foundation/BStringList.h"
#include "foundation/Clock.h"

#include <cstdint>
#include <optional>

namespace Tarv
{

class BNetAddress;

}

namespace Tr
{

// A service on the network: one that this computer announces, or one that was found. A plain value; those
// in the lists of MDNS are guarded by its locks.
class MDNSServiceDescriptor
{
public:
    enum Flags
    {
        FlagNew = 1,       // found: listeners are to be told; own: to be registered
        FlagChanged = 2,   // since listeners or the registration saw it last
        FlagWithdrawn = 4, // own: gone only until MDNS starts again
        FlagWithheld = 8,  // own: not registered while publishing is off
        FlagRemoved = 16,
        FlagAnnounced = 32 // found: listeners know it
    };

    static constexpr int neverExpires = 0x7FFFF, longestTtl = 4500;

    struct TtlInfo
    {
        int ttl = 45;            // seconds; neverExpires, or 0 when it is gone
        int64_t lastSrvTime = 0; // milliseconds of Tarv::longMillisecondsSinceStart; 0: never
        int64_t lastPtrTime = 0;
    };

    MDNSServiceDescriptor() = default;

    // A service of this computer. Fill in txt, then hand it to MDNS::publishService.
    MDNSServiceDescriptor (const Tarv::BString& instanceName, const Tarv::BString& type, int servicePort);

    Tarv::BString name;        // "Studio Host"
    Tarv::BString serviceType; // "_midi2._udp"
    Tarv::BString hostName;    // without ".local"
    int port = 0;              // 0: not known yet
    Tarv::BMap<Tarv::BString, Tarv::BString> txt;
    int flags = 0;
    std::optional<TtlInfo> ttlInfo;

    // What an own service was to be called, when another computer has that name. Else empty.
    Tarv::BString wantedName;

    bool has (int flag) const { return (flags & flag) != 0; }

    Tarv::BString fullName() const; // "Studio Host._midi2._udp.local"
    Tarv::BString toString() const; // for the log

    // The value of a TXT key; empty when it is missing.
    Tarv::BString txtValue (const char* key) const;

    // The addresses of the host with the port of the service. False when there is none.
    bool resolveAddresses (Tarv::BList<Tarv::BNetAddress>& list, bool withIPv6) const;

    // For MDNS and what feeds it. None of these takes a lock.

    // Texts "key=value"; other keys go. True when a value changed.
    bool setTxtRecords (const Tarv::BStringList& records);

    // The reason appears in the log, unless it is empty.
    void markRemoved (const char* reason);

    // Whether all is known that listeners need.
    bool isComplete() const;

    // Whether it runs out within the next milliseconds.
    bool isExpired (int margin, int64_t now = Tarv::longMillisecondsSinceStart()) const;

    TtlInfo& makeTtlInfo();
};

} // namespace Tr
