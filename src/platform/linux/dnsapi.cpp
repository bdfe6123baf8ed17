/*
 * Offers calls to find and register services on top of the multicast DNS engine behind
 * MulticastThread. A call copies its request, wraps the caller's callback in a `report` function
 * and passes a `begin` function that stores the id and starts work in the engine's browser or
 * responder. Results come back later through `report` as heap copies, which the receiver frees
 * with DnsFree or DnsServiceFreeInstance. Registrations are also kept in a map under a lock,
 * because deregistering brings only the request's address. The local host look-up goes the same
 * way but blocks until it is answered.
 */
#include "platform/dnsapi.h"

#include "platform/linux/multicast_thread.h"
#include "platform/linux/utf16.h"

#include <condition_variable>
#include <cstring>
#include <utility>

namespace
{

using namespace platform;

constexpr uint32_t invalidName = 123, portInUse = 10048, noMemory = 8;
constexpr size_t longestString = 255, longestText = 8000;

// What a registration is known by: the caller hands over nothing but its request.
struct Registration
{
    // Tells this registration from an earlier one under the same request address: noteAnnouncement
    // drops results whose id differs.
    uint64_t id;
    dns::Name wanted, name;
    // False until the first success. Until then DnsServiceRegisterCancel withdraws the service;
    // afterwards it just silences the callback.
    bool isAnnounced;
};

// Held just while the map is read or changed. `begin` in DnsServiceRegister takes it too, so
// holding it while calling into MulticastThread could deadlock.
std::mutex registrationLock;
std::map<const DNS_SERVICE_REGISTER_REQUEST*, Registration> registrations;

//--- Texts and records

char16_t* copyText (std::u16string_view text)
{
    auto* copy = new char16_t[text.size() + 1]();
    std::copy (text.begin(), text.end(), copy);
    return copy;
}

char16_t* copyText (const dns::Name& name)
{
    return copyText (toUtf16 (dns::toText (name)));
}

// Null entries stay null, which keeps a key without a value apart from one with an empty value.
// The result has `count` entries even when `texts` is null.
char16_t** copyTexts (const char16_t* const* texts, uint32_t count)
{
    auto** copy = new char16_t*[count]();
    for (uint32_t i = 0; i < count; ++i)
        if (texts != nullptr && texts[i] != nullptr)
            copy[i] = copyText (texts[i]);
    return copy;
}

void freeTexts (char16_t** texts, uint32_t count)
{
    for (uint32_t i = 0; texts != nullptr && i < count; ++i)
        delete[] texts[i];
    delete[] texts;
}

dns::Name toName (const char16_t* text)
{
    return dns::fromText (text == nullptr ? std::string() : toUtf8 (text));
}

uint32_t toAddress4 (const dns::Record& record)
{
    uint32_t address = 0;
    std::memcpy (&address, record.address.data(), sizeof address);
    return address;
}

DnsAddress6 toAddress6 (const dns::Record& record)
{
    DnsAddress6 address{ {}, record.scope };
    std::copy (record.address.begin(), record.address.end(), address.bytes);
    return address;
}

// Fills just the fields that belong to the record's type. The others stay null or zero, and
// DnsFree relies on that when it deletes the pointers.
DNS_RECORD* toRecord (const dns::Record& record)
{
    auto* made = new DNS_RECORD();
    made->pName = copyText (record.name);
    made->wType = record.type;
    made->dwTtl = record.ttl;
    if (record.type == DNS_TYPE_A)
        made->ip4Address = toAddress4 (record);
    if (record.type == DNS_TYPE_AAAA)
        made->ip6Address = toAddress6 (record);
    if (record.type == DNS_TYPE_PTR)
        made->pNameHost = copyText (record.target);
    if (record.type == DNS_TYPE_SRV)
    {
        made->pNameTarget = copyText (record.target);
        made->wPort = record.port;
    }
    if (record.type == DNS_TYPE_TXT)
    {
        made->dwStringCount = static_cast<uint32_t> (record.strings.size());
        made->pStringArray = new char16_t*[record.strings.size()]();
        for (size_t i = 0; i < record.strings.size(); ++i)
            made->pStringArray[i] = copyText (toUtf16 (record.strings[i]));
    }
    return made;
}

// Walks backwards and puts each record in front, so the list keeps the vector's order. No records
// give a null pointer.
DNS_RECORD* toRecords (const std::vector<dns::Record>& records)
{
    DNS_RECORD* first = nullptr;
    for (auto record = records.rbegin(); record != records.rend(); ++record)
    {
        auto* made = toRecord (*record);
        made->pNext = first;
        first = made;
    }
    return first;
}

//--- Services

// What goes into the TXT record. Parts that are too long for it are cut or left out.
std::vector<std::string> toStrings (const DNS_SERVICE_INSTANCE& instance)
{
    std::vector<std::string> strings;
    size_t total = 0;
    for (uint32_t i = 0; i < instance.dwPropertyCount; ++i)
    {
        auto text = instance.keys[i] == nullptr ? std::string() : toUtf8 (instance.keys[i]);
        if (text.empty())
            continue;
        // A null value gives a bare `key`, an empty one gives `key=`.
        if (instance.values[i] != nullptr)
            text += "=" + toUtf8 (instance.values[i]);
        if (text.size() > longestString)
        {
            // text[end] is the first byte to go. If it continues a UTF-8 character, the cut moves
            // back to where that character begins, so it goes as a whole. A two-byte character at
            // 254 and 255 leaves 254 bytes.
            auto end = longestString;
            while (end > 0 && (text[end] & 0xC0) == 0x80) // within a character
                --end;
            text.resize (end);
        }
        // The extra one is the length byte. Strings of 255 bytes count 256 each, so 31 fit (7936)
        // and one more would make 8192. Once a string is left out, the later ones are too, since
        // the total never shrinks.
        total += text.size() + 1;
        if (total <= longestText)
            strings.push_back (text);
    }
    return strings;
}

dns::Service toService (const DNS_SERVICE_INSTANCE& instance)
{
    dns::Service service;
    service.name = toName (instance.instanceName);
    service.host = toName (instance.pszHostName);
    service.port = instance.wPort;
    service.priority = instance.priority;
    service.weight = instance.weight;
    service.strings = toStrings (instance);
    return service;
}

bool hasValidNames (const dns::Service& service)
{
    const auto isLabel = [] (const std::string& label)
    { return ! label.empty() && label.size() <= dns::longestLabel; };
    // An instance name has exactly four labels, such as Piano, _http, _tcp and local. all_of
    // accepts an empty list, so the host needs its own test for that.
    return service.name.size() == 4 && std::all_of (service.name.begin(), service.name.end(), isLabel)
           && ! service.host.empty() && std::all_of (service.host.begin(), service.host.end(), isLabel);
}

DNS_SERVICE_INSTANCE* toInstance (const dns::Service& service)
{
    std::vector<std::u16string> texts;
    std::vector<const char16_t*> keys, values;
    // `keys` and `values` point into these strings, and a short string keeps its characters inside
    // the object, so growing the vector would leave dangling pointers. Each TXT string adds two
    // texts at most.
    texts.reserve (service.strings.size() * 2);
    for (const auto& text : service.strings)
    {
        // The first equals sign divides: `a=b=c` gives key `a` and value `b=c`. Without one the
        // whole text is the key and the value is null. A string that begins with it has no key.
        const auto equals = text.find ('=');
        if (equals == 0)
            continue;
        keys.push_back (texts.emplace_back (toUtf16 (text.substr (0, equals))).c_str());
        values.push_back (equals == std::string::npos
                              ? nullptr
                              : texts.emplace_back (toUtf16 (text.substr (equals + 1))).c_str());
    }
    // These locals and the temporary strings below need to live only until the call returns,
    // because DnsServiceConstructInstance copies what they point to.
    const auto address = service.address ? toAddress4 (*service.address) : 0;
    const auto address6 = service.address6 ? toAddress6 (*service.address6) : DnsAddress6();
    return DnsServiceConstructInstance (
        toUtf16 (dns::toText (service.name)).c_str(), toUtf16 (dns::toText (service.host)).c_str(),
        service.address ? &address : nullptr, service.address6 ? &address6 : nullptr, service.port,
        service.priority, service.weight, static_cast<uint32_t> (keys.size()), keys.data(), values.data());
}

//--- Requests

uint32_t cancelBrowserRequest (DNS_SERVICE_CANCEL* cancel)
{
    if (cancel != nullptr && cancel->id != 0)
        MulticastThread::get().end (cancel->id, [] (MulticastDns& engine, uint64_t request, dns::Time)
                                    { engine.browser().cancel (request); });
    return 0;
}

void withdraw (MulticastDns& engine, uint64_t request, dns::Time now)
{
    engine.responder().withdraw (request, now);
}

// Notes the names that the service got.
void noteAnnouncement (const DNS_SERVICE_REGISTER_REQUEST* request, const dns::Result& result)
{
    const std::lock_guard hold (registrationLock);
    const auto found = registrations.find (request);
    if (found == registrations.end() || found->second.id != result.request)
        return;
    if (result.status != 0)
        registrations.erase (found);
    else
    {
        found->second.name = result.service.name;
        found->second.isAnnounced = true;
    }
}

std::optional<Registration> findRegistration (const DNS_SERVICE_REGISTER_REQUEST* request)
{
    const std::lock_guard hold (registrationLock);
    const auto found = registrations.find (request);
    return found == registrations.end() ? std::nullopt : std::optional (found->second);
}

} // namespace

// Copies everything it is given, and the caller owns the result. A host without the ending gets
// it: `studio` becomes `studio.local`.
DNS_SERVICE_INSTANCE* DnsServiceConstructInstance (const char16_t* name, const char16_t* host,
                                                   const uint32_t* ip4Address, const DnsAddress6* ip6Address,
                                                   uint16_t port, uint16_t priority, uint16_t weight,
                                                   uint32_t count, const char16_t* const* keys,
                                                   const char16_t* const* values)
{
    if (name == nullptr || host == nullptr)
        return nullptr;

    std::u16string fullHost = host;
    if (! fullHost.ends_with (u".local"))
        fullHost += u".local";
    return new DNS_SERVICE_INSTANCE{ copyText (std::u16string_view (name)),
                                     copyText (fullHost),
                                     ip4Address == nullptr ? nullptr : new uint32_t (*ip4Address),
                                     ip6Address == nullptr ? nullptr : new DnsAddress6 (*ip6Address),
                                     port,
                                     priority,
                                     weight,
                                     count,
                                     copyTexts (keys, count),
                                     copyTexts (values, count) };
}

void DnsServiceFreeInstance (DNS_SERVICE_INSTANCE* instance)
{
    if (instance == nullptr)
        return;
    delete[] instance->instanceName;
    delete[] instance->pszHostName;
    delete instance->ip4Address;
    delete instance->ip6Address;
    freeTexts (instance->keys, instance->dwPropertyCount);
    freeTexts (instance->values, instance->dwPropertyCount);
    delete instance;
}

void DnsFree (DNS_RECORD* records, DNS_FREE_TYPE)
{
    while (records != nullptr)
    {
        // Steps to the next record before this one is deleted; its pNext could not be read
        // afterwards.
        auto* record = std::exchange (records, records->pNext);
        delete[] record->pName;
        delete[] record->pNameHost;
        delete[] record->pNameTarget;
        freeTexts (record->pStringArray, record->dwStringCount);
        delete record;
    }
}

uint32_t DnsServiceBrowse (const DNS_SERVICE_BROWSE_REQUEST* request, DNS_SERVICE_CANCEL* cancel)
{
    // The callback and context are needed long after this call, so the request is copied and need
    // not outlive it.
    const auto wanted = *request;
    const auto report = [wanted] (const dns::Result& result)
    { wanted.callback (result.status, wanted.context, toRecords (result.records)); };
    // Refers to locals of this function, so it has to run before `start` returns. The id is stored
    // before browsing starts, so the caller can already cancel when the first callback comes.
    const auto begin = [&] (MulticastDns& engine, uint64_t id, dns::Time now)
    {
        cancel->id = id;
        engine.browser().browse (id, toName (wanted.queryName), wanted.interfaceIndex, now);
    };
    return MulticastThread::get().start (false, report, begin) ? DNS_REQUEST_PENDING : noMemory;
}

uint32_t DnsServiceResolve (const DNS_SERVICE_RESOLVE_REQUEST* request, DNS_SERVICE_CANCEL* cancel)
{
    const auto wanted = *request;
    const auto report = [wanted] (const dns::Result& result)
    {
        wanted.callback (result.status, wanted.context,
                         result.status == 0 ? toInstance (result.service) : nullptr);
    };
    const auto begin = [&] (MulticastDns& engine, uint64_t id, dns::Time now)
    {
        cancel->id = id;
        engine.browser().resolve (id, toName (wanted.queryName), wanted.interfaceIndex, now);
    };
    return MulticastThread::get().start (true, report, begin) ? DNS_REQUEST_PENDING : noMemory;
}

uint32_t DnsServiceRegister (const DNS_SERVICE_REGISTER_REQUEST* request, DNS_SERVICE_CANCEL* cancel)
{
    const auto service = request->instance == nullptr ? dns::Service() : toService (*request->instance);
    if (! hasValidNames (service))
        return invalidName;

    auto& thread = MulticastThread::get();
    if (! thread.canAnnounce())
        return portInUse;

    const auto wanted = *request;
    const auto report = [wanted, request] (const dns::Result& result)
    {
        noteAnnouncement (request, result);
        wanted.callback (result.status, wanted.context,
                         result.status == 0 ? toInstance (result.service) : nullptr);
    };
    if (const auto known = findRegistration (request))
    {
        // The same request may come again with new data. If it names the same service, by the
        // wanted name or by the granted one, the running announcement is changed in place.
        const auto isSameService =
            dns::isSame (service.name, known->wanted) || dns::isSame (service.name, known->name);
        const auto change = [&] (MulticastDns& engine, uint64_t id, dns::Time now)
        {
            cancel->id = id;
            engine.responder().change (id, service, now);
        };
        if (isSameService && thread.change (known->id, report, change))
            return DNS_REQUEST_PENDING;
        // Another name, or a change that the thread did not accept, means starting over. The old
        // service is withdrawn first, because the map holds one registration for each request.
        DnsServiceDeRegister (request);
    }
    const auto begin = [&] (MulticastDns& engine, uint64_t id, dns::Time now)
    {
        cancel->id = id;
        engine.responder().announce (id, service, wanted.interfaceIndex, now);
        const std::lock_guard hold (registrationLock);
        registrations[request] = { id, service.name, service.name, false };
    };
    if (thread.start (false, report, begin))
        return DNS_REQUEST_PENDING;
    DnsServiceDeRegister (request);
    return noMemory;
}

uint32_t DnsServiceDeRegister (const DNS_SERVICE_REGISTER_REQUEST* request)
{
    if (const auto known = findRegistration (request))
    {
        {
            // Erased before the withdrawal, so a result still under way finds no entry. The inner
            // block releases the lock before the thread is called.
            const std::lock_guard hold (registrationLock);
            registrations.erase (request);
        }
        MulticastThread::get().end (known->id, withdraw);
    }
    return 0;
}

uint32_t DnsServiceBrowseCancel (DNS_SERVICE_CANCEL* cancel)
{
    return cancelBrowserRequest (cancel);
}

uint32_t DnsServiceResolveCancel (DNS_SERVICE_CANCEL* cancel)
{
    return cancelBrowserRequest (cancel);
}

// An announced service stays until it is deregistered; only its callback is over.
uint32_t DnsServiceRegisterCancel (DNS_SERVICE_CANCEL* cancel)
{
    if (cancel == nullptr || cancel->id == 0)
        return 0;

    // The map is keyed by request, so the id has to be searched for. A service not yet announced
    // is withdrawn altogether.
    const DNS_SERVICE_REGISTER_REQUEST* pending = nullptr;
    {
        const std::lock_guard hold (registrationLock);
        for (const auto& [request, registration] : registrations)
            if (registration.id == cancel->id && ! registration.isAnnounced)
                pending = request;
    }
    if (pending != nullptr)
        return DnsServiceDeRegister (pending);
    // Swaps in a callback that does nothing and leaves the engine untouched.
    MulticastThread::get().change (
        cancel->id, [] (const dns::Result&) {}, [] (MulticastDns&, uint64_t, dns::Time) {});
    return 0;
}

std::vector<LocalHostAddress> platform::lookUpLocalHost (const std::string& name, bool withIPv6)
{
    // The optional tells an empty answer from none yet. Both sides hold a shared pointer to this,
    // so the lock and the condition last until each has finished with them.
    struct Answer
    {
        std::mutex lock;
        std::condition_variable came;
        std::optional<std::vector<LocalHostAddress>> addresses;
    };

    const auto host = dns::fromText (name);
    // On the multicast thread itself the wait below would never end, since that thread has to
    // deliver the answer. Names with fewer than two labels are not looked up.
    if (host.size() < 2 || MulticastThread::isThisThread())
        return {};

    const auto answer = std::make_shared<Answer>();
    const auto report = [answer] (const dns::Result& result)
    {
        std::vector<LocalHostAddress> addresses;
        for (const auto type : { DNS_TYPE_A, DNS_TYPE_AAAA })
            for (const auto& record : result.records)
                if (record.type == type)
                {
                    auto& address = addresses.emplace_back();
                    address = { type == DNS_TYPE_A ? 4 : 16, {}, record.scope };
                    std::copy (record.address.begin(), record.address.end(), address.bytes);
                }
        const std::lock_guard hold (answer->lock);
        answer->addresses = std::move (addresses);
        answer->came.notify_all();
    };
    const auto begin = [&] (MulticastDns& engine, uint64_t id, dns::Time now)
    { engine.browser().lookUp (id, host, withIPv6, now); };
    if (! MulticastThread::get().start (true, report, begin))
        return {};

    std::unique_lock hold (answer->lock);
    // No time limit is set here, because the look-up reports even when no host answers. The
    // condition is tested before waiting, so an early answer is not missed.
    answer->came.wait (hold, [&] { return answer->addresses.has_value(); });
    return *answer->addresses;
}
