#pragma once

#include "platform/dnsapi.h"

#include <map>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

// Stands in place of the DNS service API: the program that includes this header links these bodies. Requests
// are noted, and the test calls back for them.
namespace fake
{

struct Dns
{
    struct Call
    {
        std::string what; // "browse _midi2._udp.local"
        void* context = nullptr;
    };

    std::mutex lock;
    std::vector<Call> calls;
    std::vector<DNS_SERVICE_BROWSE_REQUEST> browses;
    std::vector<DNS_SERVICE_RESOLVE_REQUEST> resolves;
    std::vector<DNS_SERVICE_REGISTER_REQUEST> registrations;
    uint32_t answer = DNS_REQUEST_PENDING;
    uint64_t lastId = 0;

    // What was asked since the last call.
    std::vector<std::string> take()
    {
        const std::lock_guard hold (lock);
        std::vector<std::string> texts;
        for (const auto& call : std::exchange (calls, {}))
            texts.push_back (call.what);
        return texts;
    }
};

inline Dns dns;

inline std::string toText (const char16_t* text)
{
    std::string result;
    for (; text != nullptr && *text != 0; ++text)
        result += static_cast<char> (*text);
    return result;
}

inline char16_t* copy (const std::string& text)
{
    auto* result = new char16_t[text.size() + 1]();
    std::copy (text.begin(), text.end(), result);
    return result;
}

template <typename Request>
uint32_t note (const std::string& what, const Request& request, std::vector<Request>& list,
               DNS_SERVICE_CANCEL* cancel)
{
    const std::lock_guard hold (dns.lock);
    dns.calls.push_back ({ what, request.context });
    list.push_back (request);
    cancel->id = ++dns.lastId;
    return dns.answer;
}

} // namespace fake

uint32_t DnsServiceBrowse (const DNS_SERVICE_BROWSE_REQUEST* request, DNS_SERVICE_CANCEL* cancel)
{
    return fake::note ("browse " + fake::toText (request->queryName), *request, fake::dns.browses, cancel);
}

uint32_t DnsServiceResolve (const DNS_SERVICE_RESOLVE_REQUEST* request, DNS_SERVICE_CANCEL* cancel)
{
    return fake::note ("resolve " + fake::toText (request->queryName), *request, fake::dns.resolves, cancel);
}

uint32_t DnsServiceRegister (const DNS_SERVICE_REGISTER_REQUEST* request, DNS_SERVICE_CANCEL* cancel)
{
    const auto& instance = *request->instance;
    auto what = "register " + fake::toText (instance.instanceName) + ":" + std::to_string (instance.wPort);
    for (uint32_t i = 0; i < instance.dwPropertyCount; ++i)
        what += " " + fake::toText (instance.keys[i]) + "=" + fake::toText (instance.values[i]);
    return fake::note (what, *request, fake::dns.registrations, cancel);
}

uint32_t DnsServiceDeRegister (const DNS_SERVICE_REGISTER_REQUEST* request)
{
    const std::lock_guard hold (fake::dns.lock);
    fake::dns.calls.push_back ({ "deregister " + fake::toText (request->instance->instanceName) });
    return fake::dns.answer == DNS_REQUEST_PENDING ? 0 : fake::dns.answer;
}

uint32_t DnsServiceBrowseCancel (DNS_SERVICE_CANCEL*)
{
    return 0;
}

uint32_t DnsServiceResolveCancel (DNS_SERVICE_CANCEL*)
{
    return 0;
}

uint32_t DnsServiceRegisterCancel (DNS_SERVICE_CANCEL*)
{
    return 0;
}

DNS_SERVICE_INSTANCE* DnsServiceConstructInstance (const char16_t* name, const char16_t* host,
                                                   const uint32_t*, const DnsAddress6*, uint16_t port,
                                                   uint16_t, uint16_t, uint32_t count,
                                                   const char16_t* const* keys, const char16_t* const* values)
{
    auto* instance = new DNS_SERVICE_INSTANCE();
    instance->instanceName = fake::copy (fake::toText (name));
    instance->pszHostName = fake::copy (fake::toText (host));
    instance->wPort = port;
    instance->dwPropertyCount = count;
    instance->keys = new char16_t*[count]();
    instance->values = new char16_t*[count]();
    for (uint32_t i = 0; i < count; ++i)
    {
        instance->keys[i] = fake::copy (fake::toText (keys[i]));
        instance->values[i] = fake::copy (fake::toText (values[i]));
    }
    return instance;
}

void DnsServiceFreeInstance (DNS_SERVICE_INSTANCE* instance)
{
    if (instance == nullptr)
        return;
    for (uint32_t i = 0; i < instance->dwPropertyCount; ++i)
    {
        delete[] instance->keys[i];
        delete[] instance->values[i];
    }
    delete[] instance->keys;
    delete[] instance->values;
    delete[] instance->instanceName;
    delete[] instance->pszHostName;
    delete instance->ip4Address;
    delete instance->ip6Address;
    delete instance;
}

void DnsFree (DNS_RECORD* records, DNS_FREE_TYPE)
{
    while (records != nullptr)
    {
        auto* record = std::exchange (records, records->pNext);
        for (uint32_t i = 0; i < record->dwStringCount; ++i)
            delete[] record->pStringArray[i];
        delete[] record->pStringArray;
        delete[] record->pName;
        delete[] record->pNameHost;
        delete[] record->pNameTarget;
        delete record;
    }
}

std::vector<platform::LocalHostAddress> platform::lookUpLocalHost (const std::string&, bool)
{
    return {};
}
