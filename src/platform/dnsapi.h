#pragma once

#include <cstdint>
#include <string>
#include <vector>

// Announces and finds services on the local network (multicast DNS and DNS service discovery). Behind it
// stands a responder and browser of the program's own; it needs no daemon.
//
// Names are full names: "Studio._midi2._udp.local" for an instance, "_midi2._udp.local" for a type. Calls
// return at once, but for DnsServiceDeRegister, which sends, and platform::lookUpLocalHost, which waits.
// All callbacks run on the thread "mDNS", one at a time and never inside the call that started the
// request; they may call everything here but platform::lookUpLocalHost, which would wait for that thread
// and answers "none" there.

constexpr uint32_t DNS_QUERY_REQUEST_VERSION1 = 1;
constexpr uint32_t DNS_REQUEST_PENDING = 9506; // accepted: the callback brings the result
constexpr uint16_t DNS_TYPE_A = 1, DNS_TYPE_PTR = 12, DNS_TYPE_TXT = 16, DNS_TYPE_AAAA = 28,
                   DNS_TYPE_SRV = 33;

struct DnsAddress6
{
    uint8_t bytes[16];
    uint32_t scope; // the interface number of a link-local address, else 0
};

struct DNS_SERVICE_CANCEL
{
    uint64_t id; // 0: nothing to cancel
};

struct DNS_SERVICE_INSTANCE
{
    char16_t* instanceName;
    char16_t* pszHostName;
    uint32_t* ip4Address;    // null: none; in network order
    DnsAddress6* ip6Address; // null: none
    uint16_t wPort, priority, weight;
    uint32_t dwPropertyCount;
    char16_t** keys;
    char16_t** values; // null for a key without "="
};

// One of a list of records. Only the fields of its type are set. A goodbye has dwTtl 0.
struct DNS_RECORD
{
    DNS_RECORD* pNext;
    char16_t* pName;
    uint16_t wType;
    uint32_t dwTtl;

    uint32_t ip4Address; // A, in network order
    DnsAddress6 ip6Address;
    char16_t* pNameHost;   // PTR
    char16_t* pNameTarget; // SRV
    uint16_t wPort;
    uint32_t dwStringCount; // TXT
    char16_t** pStringArray;
};

// In every request interfaceIndex 0 means all interfaces. A callback owns what it gets.
struct DNS_SERVICE_BROWSE_REQUEST
{
    uint32_t version, interfaceIndex;
    const char16_t* queryName;
    void (*callback) (uint32_t status, void* context, DNS_RECORD* records);
    void* context;
};

struct DNS_SERVICE_RESOLVE_REQUEST
{
    uint32_t version, interfaceIndex;
    const char16_t* queryName;
    void (*callback) (uint32_t status, void* context, DNS_SERVICE_INSTANCE* instance);
    void* context;
};

struct DNS_SERVICE_REGISTER_REQUEST
{
    uint32_t version, interfaceIndex;
    DNS_SERVICE_INSTANCE* instance;
    void (*callback) (uint32_t status, void* context, DNS_SERVICE_INSTANCE* instance);
    void* context;
};

// Copies everything; null without a name or host. A host without ".local" gets it.
DNS_SERVICE_INSTANCE* DnsServiceConstructInstance (const char16_t* name, const char16_t* host,
                                                   const uint32_t* ip4Address, const DnsAddress6* ip6Address,
                                                   uint16_t port, uint16_t priority, uint16_t weight,
                                                   uint32_t count, const char16_t* const* keys,
                                                   const char16_t* const* values);
void DnsServiceFreeInstance (DNS_SERVICE_INSTANCE*);

// Calls back for every packet that tells something about the type, new or again, with the PTR records of
// the type, the SRV and TXT records of its instances and the addresses of their hosts, in this order.
uint32_t DnsServiceBrowse (const DNS_SERVICE_BROWSE_REQUEST*, DNS_SERVICE_CANCEL*);

// Calls back once: status 0 with host, port, TXT and the addresses known, or 1460 when nobody answered.
uint32_t DnsServiceResolve (const DNS_SERVICE_RESOLVE_REQUEST*, DNS_SERVICE_CANCEL*);

// Announces a service and answers questions for it until it is deregistered. Calls back with the instance
// as it is announced: a name that another computer has becomes "Name (2)". Calls back again when that
// changes later. The same request, called again, announces the new port, host and TXT.
// 123: a part of the name is too long. 10048: another program keeps the port of multicast DNS to itself.
uint32_t DnsServiceRegister (const DNS_SERVICE_REGISTER_REQUEST*, DNS_SERVICE_CANCEL*);

// The goodbye has left when it returns 0. No callback.
uint32_t DnsServiceDeRegister (const DNS_SERVICE_REGISTER_REQUEST*);

// No more questions and no new callback. One that is running may go on after the return. Harmless when
// repeated and when the request has ended.
uint32_t DnsServiceBrowseCancel (DNS_SERVICE_CANCEL*);
uint32_t DnsServiceResolveCancel (DNS_SERVICE_CANCEL*);
uint32_t DnsServiceRegisterCancel (DNS_SERVICE_CANCEL*);

enum DNS_FREE_TYPE
{
    DnsFreeRecordList = 1
};

void DnsFree (DNS_RECORD*, DNS_FREE_TYPE);

namespace platform
{

// An address of a host on the local network: 4 bytes or 16, in network order.
struct LocalHostAddress
{
    int length;
    uint8_t bytes[16];
    uint32_t scope; // the interface number of a link-local IPv6 address, else 0
};

// The addresses of a name that ends in ".local", IPv4 first. None when nobody has answered after about 1 s.
std::vector<LocalHostAddress> lookUpLocalHost (const std::string& name, bool withIPv6);

} // namespace platform
