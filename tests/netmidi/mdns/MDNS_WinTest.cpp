#include "netmidi/mdns/MDNS_Win.h"

#include "FakeDnsApi.h"
#include "support/EventQueue.h"
#include "support/LogCapture.h"
#include "support/TimerPause.h"

#include <atomic>
#include <gmock/gmock.h>
#include <thread>

using namespace Tr;
using fake::dns;
using Tarv::BString;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;
using Service = MDNSServiceDescriptor;

namespace
{

const std::string type = "_midi2._udp";

DNS_RECORD* make (uint16_t recordType, const std::string& name, uint32_t ttl, DNS_RECORD* next = nullptr)
{
    auto* record = new DNS_RECORD();
    record->pNext = next;
    record->pName = fake::copy (name + ".local");
    record->wType = recordType;
    record->dwTtl = ttl;
    return record;
}

DNS_RECORD* ptr (const std::string& instance, uint32_t ttl = 4500, DNS_RECORD* next = nullptr)
{
    auto* record = make (DNS_TYPE_PTR, type, ttl, next);
    record->pNameHost = fake::copy (instance + ".local");
    return record;
}

DNS_RECORD* srv (const std::string& instance, const std::string& host, uint16_t port,
                 DNS_RECORD* next = nullptr)
{
    auto* record = make (DNS_TYPE_SRV, instance, 120, next);
    record->pNameTarget = fake::copy (host + ".local");
    record->wPort = port;
    return record;
}

DNS_RECORD* txt (const std::string& instance, const std::vector<std::string>& strings,
                 DNS_RECORD* next = nullptr)
{
    auto* record = make (DNS_TYPE_TXT, instance, 4500, next);
    record->dwStringCount = static_cast<uint32_t> (strings.size());
    record->pStringArray = new char16_t*[strings.size()];
    for (size_t i = 0; i < strings.size(); ++i)
        record->pStringArray[i] = fake::copy (strings[i]);
    return record;
}

DNS_RECORD* address (const std::string& host, uint8_t last, uint32_t ttl = 120)
{
    auto* record = make (DNS_TYPE_A, host, ttl);
    record->ip4Address = htonl (0x0A000000 + last);
    return record;
}

DNS_RECORD* all (const std::string& instance, const std::string& host, uint16_t port,
                 const std::string& name = "Mix")
{
    return ptr (instance, 4500,
                srv (instance, host, port,
                     txt (instance, { "UMPEndpointName=" + name, "ProductInstanceId=" + instance },
                          address (host, 1))));
}

class MDNS_WinTest : public testing::Test, protected MDNS::Listener
{
protected:
    MDNS_WinTest()
    {
        dns.answer = DNS_REQUEST_PENDING;
        dns.take();
        dns.browses.clear();
        dns.resolves.clear();
        dns.registrations.clear();
        mdns->addListener (this);
        mdns->start();
    }

    ~MDNS_WinTest() override
    {
        if (mdns != nullptr)
            mdns->removeListener (this);
    }

    void startBrowsing()
    {
        mdns->startBrowsing (type.c_str());
        ASSERT_THAT (dns.take(), ElementsAre ("browse _midi2._udp.local"));
    }

    static void hear (DNS_RECORD* records, uint32_t status = 0)
    {
        dns.browses.back().callback (status, dns.browses.back().context, records);
    }

    void serviceDiscovered (MDNS&, const Service& service) override { add ("found ", service); }

    void serviceChanged (MDNS&, const Service& service) override { add ("changed ", service); }

    void serviceVanished (MDNS&, const Service& service) override { add ("gone ", service); }

    void add (const std::string& what, const Service& service)
    {
        events.add (what + service.name.c_str() + " on " + service.hostName.c_str() + ":"
                    + std::to_string (service.port) + " " + service.txtValue ("UMPEndpointName").c_str());
    }

    void publish (const char* name, int port, const char* text = "1")
    {
        Service service (name, type.c_str(), port);
        service.txt["key"] = text;
        mdns->publishService (service);
    }

    // The calls up to one that begins like this.
    static std::vector<std::string> waitFor (const std::string& start)
    {
        std::vector<std::string> calls;
        for (int i = 0; i < 20000; ++i)
        {
            for (const auto& call : dns.take())
                calls.push_back (call);
            if (std::any_of (calls.begin(), calls.end(),
                             [&] (auto& call) { return call.starts_with (start); }))
                return calls;
            std::this_thread::sleep_for (std::chrono::milliseconds (1));
        }
        return { "no call: " + start };
    }

    static void registered (const std::string& name, const std::string& host)
    {
        const auto request = dns.registrations.back();
        auto* instance = new DNS_SERVICE_INSTANCE();
        instance->instanceName = fake::copy (name + "." + type + ".local");
        instance->pszHostName = fake::copy (host + ".local");
        request.callback (0, request.context, instance);
    }

    std::unique_ptr<MDNS_Win> mdns = std::make_unique<MDNS_Win>();
    support::EventQueue events;
};

TEST_F (MDNS_WinTest, recordsBecomeServices)
{
    startBrowsing();
    hear (all ("Studio 1.5._midi2._udp", "studio", 5004));
    EXPECT_EQ (events.next(), "found Studio 1.5 on studio:5004 Mix");
    EXPECT_THAT (dns.take(), ElementsAre ("resolve Studio 1.5._midi2._udp.local"));

    hear (srv ("Studio 1.5._midi2._udp", "studio", 6000));
    EXPECT_EQ (events.next(), "changed Studio 1.5 on studio:6000 Mix");
    hear (txt ("Studio 1.5._midi2._udp", { "UMPEndpointName=New", "ProductInstanceId=1" }));
    EXPECT_EQ (events.next(), "changed Studio 1.5 on studio:6000 New");

    // Nothing of this is a service of the type.
    hear (ptr ("Printer._http._tcp", 120,
               srv ("Printer._http._tcp", "studio", 80, txt ("Printer._http._tcp", { "a=b" }))));
    hear (ptr ("_midi2._udp", 120, srv ("x_midi2._udp", "studio", 80)));

    // An address alone completes what a resolve had to find.
    hear (ptr ("Other._midi2._udp"));
    const auto request = dns.resolves.back();
    const char16_t *keys[] = { u"ProductInstanceId", u"UMPEndpointName" }, *values[] = { u"x", u"Desk" };
    auto* instance = DnsServiceConstructInstance (u"Other._midi2._udp.local", u"other.local", nullptr,
                                                  nullptr, 7000, 0, 0, 2, keys, values);
    instance->ip4Address = new uint32_t (htonl (0x0A000002));
    request.callback (0, request.context, instance);
    EXPECT_EQ (events.next(), "found Other on other:7000 Desk");

    mdns->stopBrowsing (type.c_str());
    EXPECT_THAT (
        (std::vector{ events.next(), events.next() }),
        UnorderedElementsAre ("gone Other on other:7000 Desk", "gone Studio 1.5 on studio:6000 New"));
}

TEST_F (MDNS_WinTest, aGoodbyeAndAReturnAreLogged)
{
    LogCapture log;
    startBrowsing();
    hear (all ("Mix._midi2._udp", "studio", 5004));
    EXPECT_EQ (events.next(), "found Mix on studio:5004 Mix");
    log.take();
    {
        const TimerPause pause;
        hear (ptr ("Mix._midi2._udp", 0));
        hear (ptr ("Mix._midi2._udp", 120));
        EXPECT_THAT (log.take(), ElementsAre ("3 mDNS(browse): removed remote service 'Mix'",
                                              "3 mDNS(browse): re-added remote service 'Mix'"));
    }
    EXPECT_EQ (events.next(), "changed Mix on studio:5004 Mix");
    hear (ptr ("Mix._midi2._udp", 0));
    EXPECT_EQ (events.next(), "gone Mix on studio:5004 Mix");
}

TEST_F (MDNS_WinTest, aResolveChangesNothingThatIsKnown)
{
    startBrowsing();
    hear (all ("Mix._midi2._udp", "studio", 5004));
    EXPECT_EQ (events.next(), "found Mix on studio:5004 Mix");
    LogCapture log;
    const auto request = dns.resolves.back();
    const char16_t *keys[] = { u"UMPEndpointName" }, *values[] = { u"Desk" };
    request.callback (0, request.context,
                      DnsServiceConstructInstance (u"Mix._midi2._udp.local", u"thief.local", nullptr, nullptr,
                                                   1, 0, 0, 1, keys, values));
    EXPECT_THAT (
        log.take(),
        ElementsAre (
            "2 mDNS(win): service 'Mix' service name allegedly changed from 'studio' to 'thief' (ignored)",
            "2 mDNS(win): service 'Mix' port allegedly changed from 5004 to 1 (ignored)",
            "2 mDNS(win): service 'Mix' TXT value for key 'UMPEndpointName' allegedly changed from "
            "'Mix' to 'Desk' (ignored)"));
}

TEST_F (MDNS_WinTest, ownServicesAreRegisteredAndFollowChanges)
{
    publish ("Hub", 5004);
    EXPECT_THAT (waitFor ("register"), ElementsAre ("register Hub._midi2._udp.local:5004 key=1"));
    registered ("Hub", "studio");

    publish ("Hub", 5005);
    EXPECT_THAT (waitFor ("register"), ElementsAre ("register Hub._midi2._udp.local:5005 key=1"));
    publish ("Hub", 5005, "2");
    EXPECT_THAT (waitFor ("register"), ElementsAre ("register Hub._midi2._udp.local:5005 key=2"));

    mdns->setPublishingEnabled (false);
    EXPECT_THAT (waitFor ("deregister"), ElementsAre ("deregister Hub._midi2._udp.local"));
    mdns->setPublishingEnabled (true);
    EXPECT_THAT (waitFor ("register"), ElementsAre ("register Hub._midi2._udp.local:5005 key=2"));

    publish ("Other", 6000);
    waitFor ("register Other");
    {
        const Tarv::BAutoLock hold (mdns->localLock);
        mdns->unpublishService (mdns->findLocalService (6000, type.c_str()));
    }
    EXPECT_THAT (waitFor ("deregister"), ElementsAre ("deregister Other._midi2._udp.local"));

    mdns->stop();
    EXPECT_THAT (dns.take(), ElementsAre ("deregister Hub._midi2._udp.local"));
    mdns->start();
    EXPECT_THAT (waitFor ("register"), ElementsAre ("register Hub._midi2._udp.local:5005 key=2"));

    // Renamed while nothing ran, and started with publishing off: only the new one comes, when it may.
    mdns->stop();
    publish ("New", 5005);
    mdns->setPublishingEnabled (false);
    mdns->start();
    EXPECT_THAT (waitFor ("deregister"), ElementsAre ("deregister Hub._midi2._udp.local"));
    mdns->setPublishingEnabled (true);
    EXPECT_THAT (waitFor ("register"), ElementsAre ("register New._midi2._udp.local:5005 key=1"));
}

// Several families use it, each on a thread of its own.
TEST_F (MDNS_WinTest, runsAsLongAsSomebodyListens)
{
    struct Family : MDNS::Listener
    {
    };

    std::atomic<int> idle{ 0 };
    std::vector<std::thread> threads;
    EXPECT_TRUE (mdns->removeListener (this));
    EXPECT_FALSE (mdns->removeListener (this));
    EXPECT_FALSE (mdns->isStarted());
    for (int i = 0; i < 3; ++i)
        threads.emplace_back (
            [&]
            {
                Family family;
                for (int round = 0; round < 300; ++round)
                {
                    mdns->addListener (&family);
                    mdns->start();
                    idle += ! mdns->isStarted();
                    mdns->removeListener (&family);
                }
            });
    for (auto& thread : threads)
        thread.join();
    EXPECT_EQ (idle, 0);
    EXPECT_FALSE (mdns->isStarted());
}

// Another hub has the name already.
TEST_F (MDNS_WinTest, aHubThatHadToTakeAnotherNameFindsTheOther)
{
    startBrowsing();
    publish ("Hub", 5004);
    waitFor ("register");
    hear (all ("Hub._midi2._udp", "other", 5004));
    registered ("Hub (2)", "studio-2");
    EXPECT_THAT (waitFor ("browse"), ElementsAre ("browse _midi2._udp.local"));
    hear (all ("Hub (2)._midi2._udp", "studio-2", 5004));
    hear (all ("Hub._midi2._udp", "other", 5004));
    EXPECT_EQ (events.next(), "found Hub on other:5004 Mix");

    publish ("Hub", 5004, "new");
    EXPECT_THAT (waitFor ("register"), Contains ("register Hub (2)._midi2._udp.local:5004 key=new"));
}

TEST_F (MDNS_WinTest, refusalsAreLoggedAndTriedAgain)
{
    LogCapture log;
    dns.answer = 10048;
    mdns->startBrowsing ("_midi2._udp");
    publish ("Hub", 5004);
    waitFor ("register");
    dns.answer = DNS_REQUEST_PENDING;
    EXPECT_THAT (waitFor ("register"), ElementsAre ("register Hub._midi2._udp.local:5004 key=1"))
        << "after 5 s";
    registered ("Hub", "studio");
    EXPECT_THAT (
        log.take(),
        ElementsAre ("3 mDNS(win) failed initializing discovery for service '_midi2._udp' with error 10048",
                     "3 mDNS(win) failed advertizing service 'Hub._midi2._udp.local' with error 10048",
                     "3 mDNS(win): advertizing service: Hub._midi2._udp.local"));
}

TEST_F (MDNS_WinTest, lateCallbacksDoNoHarm)
{
    startBrowsing();
    publish ("Hub", 5004);
    waitFor ("register");
    hear (ptr ("Mix._midi2._udp"));
    mdns->stopBrowsing (type.c_str());
    hear (all ("Late._midi2._udp", "studio", 5004));
    mdns->removeListener (this);
    mdns.reset();
    EXPECT_EQ (MDNS::getExisting(), nullptr);
    hear (all ("Late._midi2._udp", "studio", 5004));
    registered ("Hub", "studio");
    const auto request = dns.resolves.back();
    request.callback (
        0, request.context,
        DnsServiceConstructInstance (u"x", u"y", nullptr, nullptr, 1, 0, 0, 0, nullptr, nullptr));
    EXPECT_THAT (events.take(), IsEmpty());
}

} // namespace
