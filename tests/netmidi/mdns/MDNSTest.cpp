#include "netmidi/mdns/MDNS.h"

#include "foundation/net/BHostName.h"
#include "support/EventQueue.h"
#include "support/LogCapture.h"

#include <gmock/gmock.h>
#include <thread>

using namespace Tr;
using Tarv::BList;
using Tarv::BNetAddress;
using Tarv::BString;
using Tarv::BStringList;
using testing::ElementsAre;
using testing::IsEmpty;
using Service = MDNSServiceDescriptor;

namespace
{

// The model without a network: the test plays both sides.
class FakeMDNS : public MDNS
{
public:
    FakeMDNS() { becomeInstance(); }

    ~FakeMDNS() override { shutDown(); }

    void start() override { started = true; }

    void stop() override { started = false; }

    bool isStarted() const override { return started; }

    void setDiscoveryEnabled (bool) override {}

    bool isDiscoveryEnabled() const override { return true; }

    void setPublishingEnabled (bool) override {}

    bool isPublishingEnabled() const override { return true; }

    bool isIPv6Enabled() const override { return false; }

    void setIPv6Enabled (bool) override {}

    void getLocalAddresses (BList<BNetAddress>& list) override { list = own; }

    void publishLocalServices() override {}

    void updateBrowsing() override {}

    void forceDiscovery() override {}

    void requestAddressLookup() override { ++lookups; }

    using MDNS::addHostAddress;
    using MDNS::forceDiscoveryTimer;
    using MDNS::hostAddresses;
    using MDNS::isLocalService;
    using MDNS::localServices;
    using MDNS::maintain;
    using MDNS::notify;
    using MDNS::remoteLock;
    using MDNS::remoteServices;
    using MDNS::setLocalHostName;
    using MDNS::updateLocalHostAddresses;

    // A service that is complete.
    Service& add (const char* name, const char* host, int port, const char* id = "",
                  const char* type = "_midi2._udp")
    {
        auto made = std::make_unique<Service>();
        made->name = name;
        made->serviceType = type;
        made->hostName = host;
        made->port = port;
        made->flags = Service::FlagNew;
        made->txt["UMPEndpointName"] = "";
        made->txt["ProductInstanceId"] = id;
        addHostAddress (host, { 0x0A000001, 0 }, 120);
        auto& service = *made;
        addRemoteService (std::move (made));
        return service;
    }

    bool started = true;
    BList<BNetAddress> own;
    int lookups = 0;
};

class Recorder : public MDNS::Listener
{
public:
    void serviceDiscovered (MDNS&, const Service& service) override { add ("found ", service); }

    void serviceChanged (MDNS&, const Service& service) override { add ("changed ", service); }

    void serviceVanished (MDNS&, const Service& service) override { add ("gone ", service); }

    std::vector<std::string> take() { return events.take(); }

private:
    void add (const char* what, const Service& service)
    {
        events.add (what + std::string (service.name.c_str()));
    }

    support::EventQueue events;
};

class MDNSTest : public testing::Test
{
protected:
    MDNSTest() { mdns.addListener (&recorder); }

    ~MDNSTest() override { mdns.removeListener (&recorder); }

    // Holds the lock of the lists, so that the timer's pass cannot come between.
    std::vector<std::string> notices()
    {
        mdns.notify();
        return recorder.take();
    }

    FakeMDNS mdns;
    Recorder recorder;
    const Tarv::BAutoLock quiet{ mdns.remoteLock };
};

std::vector<std::string> texts (const BList<BNetAddress>& list)
{
    std::vector<std::string> result;
    for (const auto& address : list)
        result.push_back (address.toIPString (0).c_str());
    return result;
}

TEST_F (MDNSTest, onlyCompleteServicesAreAnnounced)
{
    struct Case
    {
        const char* what;
        void (*change) (Service&);
        bool isComplete;
    };

    const Case cases[] = {
        { "all there", [] (Service&) {}, true },
        { "no port", [] (Service& s) { s.port = 0; }, false },
        { "no host", [] (Service& s) { s.hostName = ""; }, false },
        { "no address", [] (Service& s) { s.hostName = "Studio"; }, false },
        { "no instance id", [] (Service& s) { s.txt.remove ("ProductInstanceId"); }, false },
        { "no endpoint name", [] (Service& s) { s.txt.remove ("UMPEndpointName"); }, false },
        { "another type without keys",
          [] (Service& s)
          {
              s.txt.clear();
              s.serviceType = "_apple-midi._udp";
          },
          true },
        { "removed", [] (Service& s) { s.markRemoved (""); }, false },
    };
    for (const auto& test : cases)
    {
        auto& service = mdns.add ("Mix", "studio", 5004);
        test.change (service);
        EXPECT_EQ (service.isComplete(), test.isComplete) << test.what;
        EXPECT_EQ (notices(),
                   test.isComplete ? std::vector<std::string>{ "found Mix" } : std::vector<std::string>{})
            << test.what;
        mdns.remoteServices.clear();
    }
}

TEST_F (MDNSTest, aServiceLivesFromDiscoveryToItsEnd)
{
    LogCapture log;
    auto& service = mdns.add ("Mix", "studio", 5004);
    EXPECT_THAT (notices(), ElementsAre ("found Mix"));
    EXPECT_THAT (log.take(),
                 ElementsAre ("3 mDNS: service discovered: 'Mix' _midi2._udp TTL=45 port=5004 on studio: "
                              "10.0.0.1"));
    EXPECT_THAT (notices(), IsEmpty());

    service.flags |= Service::FlagChanged;
    EXPECT_THAT (notices(), ElementsAre ("changed Mix"));

    // Gone and back before anybody was told.
    service.markRemoved ("(browse)");
    service.flags = (service.flags & ~Service::FlagRemoved) | Service::FlagNew;
    EXPECT_THAT (notices(), ElementsAre ("changed Mix"));

    // Its host has lost the last address.
    log.take();
    mdns.addHostAddress ("studio", { 0x0A000001, 0 }, 0);
    EXPECT_THAT (notices(), ElementsAre ("gone Mix"));
    EXPECT_THAT (log.take(),
                 ElementsAre ("3 mDNS(incomplete): removed remote service 'Mix'",
                              "3 mDNS: service vanished: 'Mix' _midi2._udp TTL=0 port=5004 on studio"));
    EXPECT_THAT (notices(), IsEmpty());
}

TEST_F (MDNSTest, aRenamedEndpointReplacesItsOldService)
{
    struct Case
    {
        const char *oldId, *newId;
        std::vector<std::string> expected;
    };

    const Case cases[] = {
        { "a", "a", { "found New", "gone Old" } },
        { "a", "b", { "found New" } },
        { "a", "", { "found New", "gone Old" } },
        { "", "b", { "found New" } },
    };
    for (const auto& [oldId, newId, expected] : cases)
    {
        SCOPED_TRACE (std::string (oldId) + " and " + newId);
        mdns.add ("Old", "studio", 5004, oldId);
        ASSERT_THAT (notices(), ElementsAre ("found Old"));
        mdns.add ("New", "STUDIO", 5004, newId);
        mdns.addHostAddress ("STUDIO", { 0x0A000001, 0 }, 120);
        EXPECT_EQ (notices(), expected);
        mdns.remoteServices.clear();
    }
}

TEST_F (MDNSTest, servicesExpire)
{
    auto& service = mdns.add ("Mix", "studio", 5004);

    struct Case
    {
        int ttl;
        int64_t srv, ptr;
        int margin;
        int64_t now;
        bool isExpired;
    };

    const Case cases[] = {
        { 10, 1000, 0, 0, 20999, false },
        { 10, 1000, 0, 0, 21000, true },
        { 120, 1000, 5000, 0, 124999, false },
        { 120, 1000, 5000, 0, 125000, true },
        { 120, 5000, 1000, 5000, 120000, true },
        { 120, 0, 0, 0, 1000000000, false },
        { 0, 1000, 0, 0, 1000000000, false },
        { Service::neverExpires, 1000, 0, 0, int64_t{ 1 } << 40, false },
    };
    for (const auto& test : cases)
    {
        service.ttlInfo = { test.ttl, test.srv, test.ptr };
        EXPECT_EQ (service.isExpired (test.margin, test.now), test.isExpired)
            << test.ttl << " at " << test.now;
    }

    const auto now = Tarv::longMillisecondsSinceStart();
    service.ttlInfo = { 60, now, 0 };
    mdns.addHostAddress ("studio", { 0x0A000002, 0 }, Service::neverExpires);
    notices();
    mdns.maintain (now + 54000);
    EXPECT_FALSE (mdns.forceDiscoveryTimer.isRunning());
    mdns.maintain (now + 56000);
    EXPECT_TRUE (mdns.forceDiscoveryTimer.isRunning());
    EXPECT_THAT (notices(), IsEmpty());
    mdns.maintain (now + 60000);
    EXPECT_THAT (notices(), ElementsAre ("gone Mix"));
}

TEST_F (MDNSTest, hostAddressesComeAndGo)
{
    const auto addresses = [&] (const char* host, bool withIPv6 = false)
    {
        BList<BNetAddress> list;
        mdns.getHostAddresses (host, list, 5004, withIPv6);
        return texts (list);
    };
    mdns.add ("Mix", "studio", 5004);
    const uint8_t six[16] = { 0xFD, 1 };
    mdns.addHostAddress ("studio", { six, 0 }, 120);
    mdns.addHostAddress ("studio", { 0xA9FE0001, 0 }, 120);
    mdns.addHostAddress ("studio", { 0x0A000000, 99 }, Service::neverExpires);
    EXPECT_THAT (addresses ("studio"), ElementsAre ("10.0.0.0:5004", "10.0.0.1:5004", "169.254.0.1:5004"));
    EXPECT_EQ (addresses ("studio", true).size(), 4u);
    EXPECT_THAT (addresses ("other"), IsEmpty());

    notices();
    const auto now = Tarv::longMillisecondsSinceStart();
    mdns.maintain (now + 100000);
    EXPECT_EQ (mdns.lookups, 0);
    mdns.maintain (now + 106000);
    EXPECT_EQ (mdns.lookups, 1);
    mdns.maintain (now + 121000);
    EXPECT_THAT (addresses ("studio", true), ElementsAre ("10.0.0.0:5004"));
    EXPECT_THAT (notices(), ElementsAre ("changed Mix"));

    // Nothing remains of hosts that left.
    mdns.addHostAddress ("studio", { 0x0A000000, 0 }, 0);
    mdns.addHostAddress ("other", { 0x0A000005, 0 }, 120);
    mdns.maintain (now + 250000);
    EXPECT_TRUE (mdns.hostAddresses.empty());
}

// Another computer has this one's name: each keeps its addresses to itself.
TEST_F (MDNSTest, ownAddressesStandUnderTheNameThatTheNetworkKnows)
{
    const auto addresses = [&] (const BString& host)
    {
        BList<BNetAddress> list;
        mdns.getHostAddresses (host, list, 0, false);
        return texts (list);
    };
    const auto name = Tarv::getLocalHostName();
    mdns.own = { BNetAddress (0x0A000007, 0), BNetAddress (0x0A000008, 0) };
    mdns.updateLocalHostAddresses();
    EXPECT_THAT (addresses (name), ElementsAre ("10.0.0.7", "10.0.0.8"));

    mdns.addHostAddress (name, { 0x0A000063, 0 }, 120);
    mdns.setLocalHostName (name + "-2");
    EXPECT_THAT (addresses (name), ElementsAre ("10.0.0.99"));
    EXPECT_THAT (addresses (name + "-2"), ElementsAre ("10.0.0.7", "10.0.0.8"));

    mdns.own = { BNetAddress (0x0A000008, 0) };
    mdns.updateLocalHostAddresses();
    mdns.maintain (Tarv::longMillisecondsSinceStart());
    EXPECT_THAT (addresses (name + "-2"), ElementsAre ("10.0.0.8"));
}

TEST_F (MDNSTest, textRecordsReplaceEachOther)
{
    Service service;
    const auto set = [&] (std::initializer_list<BString> records)
    {
        BStringList list;
        for (const auto& record : records)
            list.list.add (record);
        return service.setTxtRecords (list);
    };
    service.txt["a"] = "1";
    service.txt["c"] = "2";
    EXPECT_TRUE (set ({ "a=1", "b", "=x", "" }));
    EXPECT_TRUE (service.has (Service::FlagChanged));
    EXPECT_EQ (service.txt.size(), 2);
    EXPECT_FALSE (set ({ "a=1", "b" }));
    EXPECT_TRUE (set ({ "a=1=2", "b" }));
    EXPECT_EQ (service.txtValue ("a"), "1=2");
    service.flags = 0;
    EXPECT_FALSE (set ({ "a=1=2", "b", "new=" }));
    EXPECT_FALSE (service.has (Service::FlagChanged));
    EXPECT_TRUE (service.txt.contains ("new"));
}

TEST_F (MDNSTest, ownServicesAreReplacedByNameOrPort)
{
    const auto names = [&]
    {
        std::vector<std::string> list;
        for (const auto& service : mdns.localServices)
            list.push_back ((service->has (Service::FlagRemoved) ? "-" : "")
                            + std::string (service->name.c_str()) + ":" + std::to_string (service->port));
        return list;
    };
    mdns.publishService ({ "Studio Host", "_midi2._udp", 5004 });
    mdns.publishService ({ "Studio Host", "_midi2._udp", 5005 });
    EXPECT_THAT (names(), ElementsAre ("Studio Host:5005"));
    mdns.publishService ({ "Studio 1.5", "_midi2._udp", 5005 });
    EXPECT_THAT (names(), ElementsAre ("-Studio Host:5005", "Studio 1.5:5005"));
    mdns.publishService ({ "Studio 1.5", "_apple-midi._udp", 5005 });
    EXPECT_EQ (mdns.localServices.size(), 3u);

    for (const auto* instance :
         { "studio 1.5._MIDI2._udp", "Studio 1.5._midi2._udp.local", "Studio Host._midi2._udp" })
        EXPECT_TRUE (mdns.isLocalService (instance)) << instance;
    for (const auto* instance :
         { "Studio 1._midi2._udp", "Studio 1.5._http._tcp", "Studio 1.5", "", "._midi2._udp" })
        EXPECT_FALSE (mdns.isLocalService (instance)) << instance;

    // It had to take another name, and keeps it when it is published again.
    mdns.localServices[1]->wantedName = mdns.localServices[1]->name;
    mdns.localServices[1]->name = "Studio 1.5 (2)";
    mdns.publishService ({ "Studio 1.5", "_midi2._udp", 6000 });
    EXPECT_THAT (names(), ElementsAre ("-Studio Host:5005", "Studio 1.5 (2):6000", "Studio 1.5:5005"));

    mdns.unpublishService (mdns.findLocalService (6000, "_MIDI2._udp"));
    EXPECT_EQ (names()[1], "-Studio 1.5 (2):6000");
    mdns.stop();
    mdns.unpublishService (0);
    mdns.unpublishService (7);
    mdns.unpublishService (mdns.findLocalService (0, "_midi2._udp"));
    EXPECT_EQ (mdns.localServices.size(), 2u);
}

TEST_F (MDNSTest, describesAServiceForTheLog)
{
    Service service;
    service.serviceType = "_midi2._udp";
    EXPECT_EQ (service.toString(), "'(none)' _midi2._udp TTL=45");
    service.makeTtlInfo().ttl = Service::neverExpires;
    EXPECT_EQ (service.toString(), "'(none)' _midi2._udp");
    service.markRemoved ("");
    EXPECT_EQ (service.toString(), "'(none)' _midi2._udp TTL=0");

    service.name = "Mix";
    service.hostName = "studio";
    service.port = 5004;
    service.txt["UMPEndpointName"] = "Desk";
    mdns.addHostAddress ("studio", { 0x0A000001, 0 }, 120);
    mdns.addHostAddress ("studio", { 0x0A000002, 0 }, 120);
    EXPECT_EQ (service.toString(),
               "'Mix' _midi2._udp TTL=0 port=5004 on studio endpoint='Desk': 10.0.0.1, 10.0.0.2");

    BList<BNetAddress> list;
    EXPECT_TRUE (service.resolveAddresses (list, false));
    EXPECT_THAT (texts (list), ElementsAre ("10.0.0.1:5004", "10.0.0.2:5004"));
}

// A listener may do anything, and other threads may hold its locks and call the model meanwhile.
TEST (MDNSListenerTest, listenersAreCalledWithoutALock)
{
    struct Leaving : MDNS::Listener
    {
        void serviceDiscovered (MDNS& mdns, const Service&) override
        {
            mdns.removeListener (this);
            std::thread ([&] { mdns.stopBrowsing ("_midi2._udp"); }).join();
            events.add ("found");
        }

        support::EventQueue events;
    };

    FakeMDNS mdns;
    Leaving listener;
    mdns.addListener (&listener);
    {
        const Tarv::BAutoLock hold (mdns.remoteLock);
        mdns.add ("One", "studio", 1);
        mdns.add ("Two", "studio", 2);
    }
    EXPECT_EQ (listener.events.next(), "found");
    EXPECT_FALSE (mdns.hasListeners());
}

} // namespace
