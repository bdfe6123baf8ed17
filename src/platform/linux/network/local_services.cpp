#include "platform/local_services.h"

#include "platform/linux/network/multicast_thread.h"
#include "platform/lock.h"

#include <utility>

namespace platform
{
namespace
{

constexpr size_t longestString = 255, longestText = 8000;

dns::Name toName (const std::string& first, const std::string& type)
{
    auto name = dns::fromText (type + ".local");
    if (! first.empty())
        name.insert (name.begin(), first);
    return name;
}

// Texts that are too long for the record are cut or left out.
std::vector<std::string> toStrings (const std::map<std::string, std::string>& texts)
{
    std::vector<std::string> strings;
    size_t total = 0;
    for (const auto& [key, value] : texts)
    {
        auto text = dns::shortened (key + "=" + value, longestString);
        total += text.size() + 1;
        if (! key.empty() && total <= longestText)
            strings.push_back (std::move (text));
    }
    return strings;
}

dns::Service toService (const LocalService& service)
{
    return { toName (service.name.empty() ? "?" : service.name, service.type),
             { service.host, "local" },
             service.port,
             toStrings (service.texts) };
}

} // namespace

ServiceSearch::ServiceSearch (const std::string& type, const Receiver& receiver) :
    request (MulticastThread::get().start (
        false, [receiver] (const dns::Result& result) { receiver (result.services); },
        [&] (MulticastDns& engine, uint64_t id, dns::Time now)
        { engine.browser().search (id, toName ({}, type), now); }))
{
}

ServiceSearch::~ServiceSearch()
{
    MulticastThread::get().end (request, [] (MulticastDns& engine, uint64_t id, dns::Time)
                                { engine.browser().cancel (id); });
}

AnnouncedService::AnnouncedService (const LocalService& service, const Receiver& receiver) :
    request (MulticastThread::get().start (
        false, [receiver] (const dns::Result& result) { receiver (result.name); },
        [&] (MulticastDns& engine, uint64_t id, dns::Time now)
        { engine.responder().announce (id, toService (service), now); }))
{
}

AnnouncedService::~AnnouncedService()
{
    MulticastThread::get().end (request, [] (MulticastDns& engine, uint64_t id, dns::Time now)
                                { engine.responder().withdraw (id, now); });
}

void AnnouncedService::change (const LocalService& service)
{
    MulticastThread::get().change (request, [&] (MulticastDns& engine, uint64_t id, dns::Time now)
                                   { engine.responder().change (id, toService (service), now); });
}

std::vector<LocalHostAddress> lookUpLocalHost (const std::string& name, bool withIPv6)
{
    struct Answer
    {
        Mutex lock;
        Condition came;
        std::optional<std::vector<LocalHostAddress>> addresses GUARDED_BY (lock);
    };

    const auto host = dns::fromText (name);
    if (host.size() < 2 || MulticastThread::isThisThread())
        return {};

    const auto answer = std::make_shared<Answer>();
    const auto report = [answer] (const dns::Result& result)
    {
        const Lock hold (answer->lock);
        answer->addresses = result.addresses;
        answer->came.notify_all();
    };
    const auto begin = [&] (MulticastDns& engine, uint64_t id, dns::Time now)
    { engine.browser().lookUp (id, host, withIPv6, now); };
    MulticastThread::get().start (true, report, begin);

    // The thread answers after 1.2 s at the latest, unless the system couldn't start it.
    Lock hold (answer->lock);
    answer->came.wait_for (hold, std::chrono::seconds (5),
                           [&]() REQUIRES (answer->lock) { return answer->addresses.has_value(); });
    return answer->addresses.value_or (std::vector<LocalHostAddress>());
}

} // namespace platform
