// ctest: address-only
#include "qtmnp/discovery/DirectoryTables.h"

#include "qtmnp/RawPeer.h"

#include <functional>
#include <gmock/gmock.h>
#include <map>
#include <memory>

using qtmnp::DirectoryNotice;
using qtmnp::SentTo;
using Tarv::BNetAddress;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::UnorderedElementsAre;

namespace
{

BNetAddress at (const char* text)
{
    return BNetAddress (Tarv::BString (text), 37000);
}

DirectoryTables::Network network (const char* broadcast, uint32_t netmask = 0xFFFFFF00)
{
    return { BNetAddress (Tarv::BString (broadcast), 0), netmask };
}

Tr::NetMidiIdentity makeServer (const char* name)
{
    auto identity = makeIdentity (name);
    identity.address = BNetAddress::anyIPv4.withPort (37000);
    return identity;
}

std::vector<uint8_t> announce (const char* name, SentTo sentTo, int port = 37000,
                               uint8_t type = QTMNP_MT_DirectoryAnnounce, const char* id = "", int kind = 1)
{
    DirectoryNotice notice{ static_cast<uint8_t> (kind), sentTo, makeIdentity (name) };
    notice.identity.id = id;
    notice.identity.address = BNetAddress::anyIPv4.withPort (static_cast<uint16_t> (port));
    return writeDirectoryNotice (type, notice);
}

// A computer with a directory and one network card.
struct Computer
{
    Computer (const char* name, const char* ownAddress, const char* broadcast) :
        tables (name, [this] (const Tr::NetMidiIdentity& peer) { return known[peer.name.c_str()]; }),
        address (at (ownAddress))
    {
        tables.addLocalIdentity (makeServer (name));
        tables.setNetworks ({ network (broadcast) });
        take();
    }

    std::vector<DirectoryWork::Datagram> take()
    {
        auto work = tables.takeWork();
        for (const auto& line : work.log)
            log.emplace_back (line.c_str());
        changes += work.peersChanged;
        if (work.unknownHosts)
            unknownHosts = *work.unknownHosts;
        silentPeers.insert (silentPeers.end(), work.silentPeers.begin(), work.silentPeers.end());
        return std::move (work.datagrams);
    }

    void receive (double now, std::vector<uint8_t> bytes, const BNetAddress& sender)
    {
        tables.handleDatagram (now, bytes, sender);
        tables.maintain (now);
    }

    bool asksAlone (double now, const BNetAddress& host)
    {
        tables.queryAllNow (now);
        const auto sent = take();
        return std::any_of (sent.begin(), sent.end(),
                            [&] (const auto& datagram) { return datagram.target.sameEndpoint (host); });
    }

    std::vector<std::string> peers() const
    {
        std::vector<std::string> names;
        for (const auto& peer : tables.getPeers())
            names.push_back ((peer.name + " " + peer.address.toStringWithPort()).c_str());
        return names;
    }

    std::map<std::string, Acquaintance> known;
    DirectoryTables tables;
    BNetAddress address;
    bool isReachable = true;
    bool hasConnections = false; // to all of its peers
    bool isOverrun = false;
    int changes = 0;
    std::vector<BNetAddress> unknownHosts;
    std::vector<std::string> log;
    std::vector<DirectoryWork::SilentPeer> silentPeers;
};

// Carries datagrams between computers, by routers also to single hosts in other networks.
class Internet
{
public:
    Computer& add (const char* name, const char* address, const char* broadcast)
    {
        computers.push_back (std::make_unique<Computer> (name, address, broadcast));
        computers.back()->tables.begin (now);
        carry();
        return *computers.back();
    }

    // Up to so many seconds, until it is true.
    template <typename Condition>
    bool runUntil (double longest, Condition&& isTrue)
    {
        for (const auto end = now + longest; now < end && ! isTrue(); now += 0.25)
        {
            for (auto& computer : computers)
                computer->tables.maintain (now);
            if (eachTime)
                eachTime();
            carry();
        }
        return isTrue();
    }

    void run (double seconds)
    {
        runUntil (seconds, [] { return false; });
    }

    void carry()
    {
        for (bool isBusy = true; std::exchange (isBusy, false);)
            for (auto& from : computers)
                for (const auto& [target, bytes] : from->take())
                {
                    isBusy = true;
                    ++carried;
                    for (auto& to : computers)
                        if (from == to || (from->isReachable && to->isReachable))
                            deliver (*from, target, bytes, *to);
                }
        for (auto& computer : computers)
        {
            for (const auto& peer : std::exchange (computer->silentPeers, {}))
                computer->tables.decide (now, peer,
                                         computer->hasConnections ? std::optional (now - 1) : std::nullopt,
                                         computer->isOverrun);
            computer->take();
        }
    }

    double now = 0;
    int carried = 0;
    std::function<void()> eachTime; // four times a second

private:
    void deliver (const Computer& from, const BNetAddress& target, const std::vector<uint8_t>& bytes,
                  Computer& to) const
    {
        const auto broadcast = to.address.ipv4() | 0xFF;
        if (target.port() == to.address.port()
            && (target.ipv4() == to.address.ipv4()
                || (target.ipv4() == broadcast && (from.address.ipv4() | 0xFF) == broadcast)))
            to.receive (now, bytes, from.address);
    }

    std::vector<std::unique_ptr<Computer>> computers;
};

} // namespace

TEST (DirectoryMessages, HaveTheAgreedBytes)
{
    auto hub = makeServer ("Hub");
    hub.app = hub.appVersion = "";
    hub.address = hub.address.withPort (0x9088);
    const DirectoryNotice toNetwork{ 1, SentTo::network, hub }, toHost{ 1, SentTo::host, hub };

    const std::pair<std::vector<uint8_t>, const char*> cases[] = {
        { qtmnp::writeDirectoryQuery (SentTo::network), "37 01 00 01 01" },
        { qtmnp::writeDirectoryQuery (SentTo::host), "37 01 00 01 03" },
        { writeDirectoryNotice (QTMNP_MT_DirectoryAnnounce, toNetwork),
          "37 02 00 10 01 90 88 01 48 75 62 00 00 00 00 00 00 00 00 00" },
        { writeDirectoryNotice (QTMNP_MT_DirectoryWithdraw, toHost),
          "37 03 00 10 01 90 88 03 48 75 62 00 00 00 00 00 00 00 00 00" },
    };
    for (auto [bytes, plain] : cases)
    {
        qtmnp::readPacket (bytes);
        EXPECT_EQ (Tarv::BString::hexDump (bytes.data(), static_cast<int> (bytes.size())), plain);
    }
}

TEST (DirectoryTables, ComputersOfOneNetworkFindEachOtherAtOnce)
{
    Internet net;
    auto& a = net.add ("A", "10.0.0.1", "10.0.0.255");
    auto& b = net.add ("B", "10.0.0.2", "10.0.0.255");
    auto& far = net.add ("Far", "10.0.1.1", "10.0.1.255");
    EXPECT_THAT (a.peers(), ElementsAre ("B 10.0.0.2:37000"));
    EXPECT_THAT (b.peers(), ElementsAre ("A 10.0.0.1:37000"));
    EXPECT_THAT (a.log, Contains ("A added remote identity \"B\" at address 10.0.0.2:37000 "));

    // Nothing moves while all is well.
    net.run (120);
    EXPECT_EQ (a.changes, 1);
    EXPECT_THAT (far.peers(), IsEmpty());

    // A peer that is only heard over its connections stays.
    b.isReachable = false;
    a.hasConnections = true;
    net.run (60);
    EXPECT_THAT (a.peers(), ElementsAre ("B 10.0.0.2:37000"));

    // So does one whose datagrams may have been lost here, for a minute. His connections are looked at only
    // now and then, so the last known sign of him may be 25 s old when they end.
    a.hasConnections = false;
    a.isOverrun = true;
    net.run (30);
    EXPECT_THAT (a.peers(), ElementsAre ("B 10.0.0.2:37000"));
    net.run (40);
    EXPECT_THAT (a.peers(), IsEmpty());
    a.isOverrun = false;
    b.isReachable = true;
    net.run (16);

    b.isReachable = false;
    const auto silentSince = net.now;
    EXPECT_TRUE (net.runUntil (30, [&] { return a.peers().empty(); }));
    EXPECT_GT (net.now - silentSince, 6);
    EXPECT_THAT (a.log, Contains ("A: removing stale remote identity \"B\""));

    b.isReachable = true;
    EXPECT_TRUE (net.runUntil (16, [&] { return ! a.peers().empty() && ! b.peers().empty(); }));

    // One that says good-bye goes at once.
    b.tables.removeLocalIdentity ("B");
    net.carry();
    EXPECT_THAT (a.peers(), IsEmpty());
}

// A cable was pulled. Whoever lost a connection by that asks often for a while.
TEST (DirectoryTables, WhoeverIsMissedIsFoundSoonAfterItsReturn)
{
    Internet net;
    auto& a = net.add ("A", "10.0.0.1", "10.0.0.255");
    auto& b = net.add ("B", "10.0.0.2", "10.0.0.255");
    for (const int outage : { 15, 20, 30, 60, 100 })
    {
        b.isReachable = false;
        net.run (13);
        a.tables.queryAllNow (net.now);
        net.run (outage - 13);
        b.isReachable = true;
        EXPECT_TRUE (net.runUntil (4, [&] { return ! a.peers().empty(); })) << outage;
        net.run (200);
    }

    // But not for ever.
    b.isReachable = false;
    a.tables.queryAllNow (net.now);
    net.run (200);
    net.carried = 0;
    net.run (100);
    EXPECT_LT (net.carried, 60);
}

TEST (DirectoryTables, HostsElsewhereAreFoundThroughTheirAddress)
{
    Internet net;
    auto& a = net.add ("A", "10.0.0.1", "10.0.0.255");
    auto& far = net.add ("Far", "10.0.1.1", "10.0.1.255");
    EXPECT_TRUE (a.tables.addHost (net.now, at ("10.0.1.1")));
    EXPECT_FALSE (a.tables.addHost (net.now, BNetAddress ("10.0.1.1", 0)));
    net.run (60);
    EXPECT_THAT (a.peers(), ElementsAre ("Far 10.0.1.1:37000"));
    EXPECT_THAT (far.peers(), ElementsAre ("A 10.0.0.1:37000"));

    // The other side has found its host by itself, until the user names it too.
    EXPECT_TRUE (far.asksAlone (net.now, at ("10.0.0.1")));
    EXPECT_THAT (far.tables.getHosts(), IsEmpty());
    EXPECT_TRUE (far.tables.addHost (net.now, BNetAddress ("10.0.0.1", 0)));
    EXPECT_THAT (far.tables.getHosts(), ElementsAre (BNetAddress ("10.0.0.1", 0)));
    net.carry();
    EXPECT_TRUE (far.tables.removeHost (at ("10.0.0.1")));
    net.carry();

    EXPECT_TRUE (a.tables.removeHost (at ("10.0.1.1")));
    net.carry();
    EXPECT_THAT (a.peers(), IsEmpty());
    EXPECT_THAT (far.peers(), IsEmpty());
    net.run (60);
    EXPECT_THAT (a.peers(), IsEmpty());
    EXPECT_FALSE (far.asksAlone (net.now, at ("10.0.0.1")));
    EXPECT_FALSE (a.asksAlone (net.now, at ("10.0.1.1")));
}

TEST (DirectoryTables, KnowsWhoAnnouncedHimselfWhereverHeListens)
{
    Computer a ("A", "10.0.0.1", "10.0.0.255");
    a.tables.addHost (0, at ("10.0.1.1"));
    EXPECT_FALSE (a.tables.hasPeerFrom (at ("10.0.1.1")));
    a.receive (1, announce ("Far", SentTo::host, 37005), at ("10.0.1.1"));
    EXPECT_THAT (a.peers(), ElementsAre ("Far 10.0.1.1:37005"));
    EXPECT_TRUE (a.tables.hasPeerFrom (at ("10.0.1.1")));
    EXPECT_FALSE (a.tables.hasPeerFrom (BNetAddress ("10.0.1.1", 37005)));
}

TEST (DirectoryTables, APeerInTwoNetworksKeepsHisAddress)
{
    Internet net;
    auto& hub = net.add ("Hub", "10.1.0.1", "10.1.0.255");
    hub.tables.setNetworks ({ network ("10.1.0.255"), network ("10.2.0.255") });
    auto& studio = net.add ("Studio", "10.1.0.5", "10.1.0.255");
    net.run (20);
    const auto hear = [&] { hub.receive (net.now, announce ("Studio", SentTo::network), at ("10.2.0.5")); };
    const int changes = hub.changes, carried = net.carried;
    for (int i = 0; i < 20; ++i, net.run (9))
        hear();
    EXPECT_EQ (hub.changes, changes);
    EXPECT_THAT (hub.peers(), ElementsAre ("Studio 10.1.0.5:37000"));
    EXPECT_LT (net.carried - carried, 180);

    // His cable is out.
    studio.isReachable = false;
    net.eachTime = hear;
    EXPECT_TRUE (
        net.runUntil (8, [&] { return hub.peers() != std::vector<std::string>{ "Studio 10.1.0.5:37000" }; }));
    EXPECT_THAT (hub.peers(), ElementsAre ("Studio 10.2.0.5:37000"));
}

// Six computers say all the time that they are "Studio".
TEST (DirectoryTables, NobodyTakesThePlaceOfAPeer)
{
    const std::vector<std::string> home{ "Studio 10.0.0.2:37000" };
    Internet net;
    auto& hub = net.add ("Hub", "10.0.0.1", "10.0.0.255");
    const auto claim = [&]
    {
        for (const auto* stranger :
             { "10.0.0.11", "10.0.0.12", "10.0.0.13", "10.0.0.14", "10.0.0.15", "10.0.0.16" })
        {
            auto bytes = announce ("Studio", SentTo::network);
            hub.tables.handleDatagram (net.now, bytes, at (stranger));
        }
    };
    const auto isElsewhere = [&] { return ! hub.peers().empty() && hub.peers() != home; };

    // He was connected at his place. They are heard before he is.
    hub.known["Studio"] = { true, { BNetAddress ("10.0.0.2", 0) } };
    claim();
    auto& studio = net.add ("Studio", "10.0.0.2", "10.0.0.255");
    net.eachTime = claim;
    EXPECT_FALSE (net.runUntil (60, isElsewhere));
    EXPECT_EQ (hub.peers(), home);

    // While he is away there is no telling. Then he is back where he was.
    studio.isReachable = false;
    const auto left = net.now;
    EXPECT_TRUE (net.runUntil (20, isElsewhere));
    EXPECT_GT (net.now - left, 5);
    studio.isReachable = true;
    EXPECT_TRUE (net.runUntil (10, [&] { return hub.peers() == home; }));
    EXPECT_FALSE (net.runUntil (30, isElsewhere));

    // He plays, but his datagrams are lost.
    studio.isReachable = false;
    hub.hasConnections = true;
    EXPECT_FALSE (net.runUntil (60, isElsewhere));

    // A stranger who is there first is believed until he who was connected says a word.
    hub.tables.forgetPeers();
    hub.hasConnections = false;
    EXPECT_TRUE (net.runUntil (10, isElsewhere));
    studio.isReachable = true;
    EXPECT_TRUE (net.runUntil (10, [&] { return hub.peers() == home; }));
}

// While this computer slept, or was in another network.
TEST (DirectoryTables, WhoHasMovedIsFoundAtOnce)
{
    Internet net;
    auto& hub = net.add ("Hub", "10.0.0.1", "10.0.0.255");
    hub.known["Studio"] = { true, { BNetAddress ("192.168.0.2", 0) } };
    hub.receive (net.now, announce ("Studio", SentTo::network), at ("10.0.0.2"));
    EXPECT_THAT (hub.peers(), ElementsAre ("Studio 10.0.0.2:37000"));

    net.now += 21;
    hub.receive (net.now, announce ("Studio", SentTo::network), at ("10.0.0.3"));
    net.carry();
    EXPECT_THAT (hub.peers(), ElementsAre ("Studio 10.0.0.3:37000"));
}

TEST (DirectoryTables, AHostNameWithoutAnAddressIsKeptUntilItHasOne)
{
    Internet net;
    auto& a = net.add ("A", "10.0.0.1", "10.0.0.255");
    net.add ("Far", "10.0.1.1", "10.0.1.255");
    BNetAddress studio = BNetAddress::anyIPv4;
    studio.name = "studio";
    a.tables.setHosts (net.now, { studio });
    net.run (20);
    EXPECT_THAT (a.peers(), IsEmpty());
    ASSERT_THAT (a.unknownHosts, ElementsAre (studio));

    auto found = at ("10.0.1.1").withPort (0);
    found.name = "studio";
    a.tables.hostFound (net.now, found);
    net.carry();
    EXPECT_THAT (a.peers(), ElementsAre ("Far 10.0.1.1:37000"));
    EXPECT_TRUE (a.tables.removeHost (at ("10.0.1.1")));
    net.carry();
    EXPECT_THAT (a.unknownHosts, IsEmpty());
}

TEST (DirectoryTables, NetworksComeAndGo)
{
    Internet net;
    auto& a = net.add ("A", "10.0.0.1", "10.0.0.255");
    net.add ("B", "10.0.0.2", "10.0.0.255");
    net.run (30);
    a.tables.setNetworks ({ network ("192.168.0.255") });
    EXPECT_TRUE (net.runUntil (25, [&] { return a.peers().empty(); }));
    EXPECT_THAT (a.log, Contains ("A: vanished broadcast: 10.0.0.255"));

    a.tables.setNetworks ({ network ("10.0.0.255") });
    EXPECT_TRUE (net.runUntil (1, [&] { return ! a.peers().empty(); }));

    // An excluded network is left alone, but for hosts that the user wants.
    a.tables.setExcluded ({ network ("10.0.0.255").broadcast });
    a.tables.setNetworks ({ network ("10.0.0.255") });
    EXPECT_TRUE (net.runUntil (5, [&] { return a.peers().empty(); }));
    net.run (30);
    EXPECT_THAT (a.peers(), IsEmpty());
    a.tables.addHost (net.now, at ("10.0.0.2"));
    net.run (30);
    EXPECT_THAT (a.peers(), ElementsAre ("B 10.0.0.2:37000"));
}

TEST (DirectoryTables, WithoutDiscoveryItIsOnlyFound)
{
    Internet net;
    auto& a = net.add ("A", "10.0.0.1", "10.0.0.255");
    auto& b = net.add ("B", "10.0.0.2", "10.0.0.255");
    a.tables.setDiscovery (net.now, false);
    net.run (60);
    EXPECT_THAT (a.peers(), IsEmpty());
    EXPECT_THAT (b.peers(), ElementsAre ("A 10.0.0.1:37000"));
    a.tables.setDiscovery (net.now, true);
    net.carry();
    EXPECT_THAT (a.peers(), ElementsAre ("B 10.0.0.2:37000"));

    // Whom the user has added is still asked.
    a.tables.addHost (net.now, at ("10.0.0.2"));
    net.add ("C", "10.0.0.3", "10.0.0.255");
    a.tables.setDiscovery (net.now, false);
    net.run (60);
    EXPECT_THAT (a.peers(), ElementsAre ("B 10.0.0.2:37000"));
    b.isReachable = false;
    EXPECT_TRUE (net.runUntil (30, [&] { return a.peers().empty(); }));
}

// Where broadcasts are not allowed, both switches are off on all computers.
TEST (DirectoryTables, TellsOnlyThoseWhoAskThisComputerAlone)
{
    Internet net;
    auto& a = net.add ("A", "10.0.0.1", "10.0.0.255");
    auto& b = net.add ("B", "10.0.0.2", "10.0.0.255");
    auto& listener = net.add ("C", "10.0.0.3", "10.0.0.255");
    for (auto* computer : { &a, &b })
    {
        computer->tables.setExposed (false);
        computer->tables.setDiscovery (net.now, false);
    }
    net.carry();
    EXPECT_THAT (listener.peers(), IsEmpty());

    a.tables.addHost (net.now, at ("10.0.0.2"));
    net.run (1);
    EXPECT_THAT (a.peers(), ElementsAre ("B 10.0.0.2:37000"));
    net.run (60);
    EXPECT_THAT (a.peers(), ElementsAre ("B 10.0.0.2:37000"));
    EXPECT_THAT (b.peers(), IsEmpty());
    EXPECT_THAT (listener.peers(), IsEmpty());
    b.tables.end();
    net.carry();
    EXPECT_THAT (a.peers(), IsEmpty());

    b.tables.setExposed (true);
    net.carry();
    EXPECT_THAT (listener.peers(), ElementsAre ("B 10.0.0.2:37000"));
}

TEST (DirectoryTables, AnswersGoWhereTheQuestionCameFrom)
{
    struct Case
    {
        const char* sender;
        SentTo sentTo;
        const char* answeredTo; // Empty: to nobody.
        bool madeHost;
    };

    const Case cases[] = {
        { "10.0.0.7", SentTo::network, "10.0.0.255:37000", false },
        { "10.0.0.7", SentTo::unknown, "10.0.0.255:37000", false },
        { "10.0.0.7", SentTo::host, "10.0.0.7:37000", true },
        { "10.0.0.7:5000", SentTo::network, "", false },
        { "10.0.0.7:5000", SentTo::host, "10.0.0.7:5000", true },
        { "10.0.5.7", SentTo::network, "", false },
        { "10.0.5.7", SentTo::unknown, "10.0.5.7:37000", true },
        { "10.0.5.7", SentTo::host, "10.0.5.7:37000", true },
        // 10.0.9 is excluded, and 10.0.9.1 a host of the user.
        { "10.0.9.7", SentTo::network, "", false },
        { "10.0.9.7", SentTo::unknown, "", false },
        { "10.0.9.7", SentTo::host, "10.0.9.7:37000", true },
        { "10.0.9.1", SentTo::unknown, "10.0.9.1:37000", false },
    };
    for (const auto& test : cases)
    {
        SCOPED_TRACE (std::string (test.sender) + " " + std::to_string (static_cast<int> (test.sentTo)));
        Computer computer ("A", "10.0.0.1", "10.0.0.255");
        computer.tables.setExcluded ({ network ("10.0.9.255").broadcast });
        computer.tables.setNetworks ({ network ("10.0.0.255"), network ("10.0.9.255") });
        computer.tables.addHost (0, at ("10.0.9.1"));
        computer.take();

        computer.receive (1, qtmnp::writeDirectoryQuery (test.sentTo), at (test.sender));
        std::string answeredTo;
        bool isAskedAlone = false;
        for (const auto& [target, bytes] : computer.take())
            if (bytes[1] == QTMNP_MT_DirectoryAnnounce)
                answeredTo += target.toStringWithPort().c_str();
            else
                isAskedAlone |= target.sameEndpoint (at (test.sender));
        EXPECT_EQ (answeredTo, test.answeredTo);
        EXPECT_EQ (isAskedAlone, test.madeHost);
    }
}

TEST (DirectoryTables, OnlyTheHostOfAnIdentityTakesItBack)
{
    Computer computer ("A", "10.0.0.1", "10.0.0.255");
    const auto receive = [&] (std::vector<uint8_t> bytes, const char* sender)
    {
        computer.receive (1, std::move (bytes), at (sender));
        return computer.peers();
    };

    receive (announce ("Studio", SentTo::network), "10.0.0.2");
    EXPECT_THAT (receive (announce ("Studio", SentTo::network, 0), "10.0.0.2"),
                 ElementsAre ("Studio 10.0.0.2:37000"));
    EXPECT_THAT (receive (announce ("studio", SentTo::network, 5000), "10.0.0.2"),
                 ElementsAre ("studio 10.0.0.2:5000"));
    EXPECT_THAT (receive (announce ("A", SentTo::network), "10.0.0.3"), ElementsAre ("studio 10.0.0.2:5000"));

    const auto withdrawal = announce ("STUDIO", SentTo::network, 5000, QTMNP_MT_DirectoryWithdraw);
    EXPECT_THAT (receive (withdrawal, "10.0.0.3"), ElementsAre ("studio 10.0.0.2:5000"));
    EXPECT_THAT (receive (withdrawal, "10.0.0.2:1234"), IsEmpty());
}

// The second computer has our own name, too.
TEST (DirectoryTables, ComputersOfOneNameAreKeptApart)
{
    Computer computer ("Studio", "10.0.0.1", "10.0.0.255");
    const auto receive = [&] (const char* sender, const char* id, int kind, int port,
                              uint8_t type = QTMNP_MT_DirectoryAnnounce)
    {
        computer.receive (1, announce ("Studio", SentTo::network, port, type, id, kind), at (sender));
        return computer.peers();
    };
    EXPECT_THAT (receive ("10.0.0.1", "", 1, 37000), IsEmpty()) << "an echo";
    EXPECT_THAT (receive ("10.0.0.2", "b", 1, 37000), ElementsAre ("Studio 10.0.0.2:37000"));
    EXPECT_THAT (receive ("10.0.0.3", "c", 1, 37000),
                 ElementsAre ("Studio 10.0.0.2:37000", "Studio 10.0.0.3:37000"));
    EXPECT_THAT (receive ("10.0.0.3", "c", 2, 4444),
                 ElementsAre ("Studio 10.0.0.2:37000", "Studio 10.0.0.3:37000"))
        << "something else than a server";
    EXPECT_THAT (receive ("10.0.0.2", "b", 1, 37000, QTMNP_MT_DirectoryWithdraw),
                 ElementsAre ("Studio 10.0.0.3:37000"));
}

TEST (DirectoryTables, OtherDatagramsChangeNothing)
{
    Computer computer ("A", "10.0.0.1", "10.0.0.255");
    const auto good = announce ("Studio", SentTo::host);
    std::vector<std::vector<uint8_t>> cases;
    for (size_t length = 1; length < good.size(); ++length)
        cases.emplace_back (good.begin(), good.begin() + static_cast<std::ptrdiff_t> (length));
    for (const char* hex : { "36 01 00 00", "37 01 04 00", "37 01 FF FF 00", "37 00 00 00", "37 04 00 01 00",
                             "37 02 00 00", "37 30 00 03 00 00 00" })
        cases.push_back (fromHex (hex));
    cases.push_back (announce ("", SentTo::network));

    computer.tables.maintain (1);
    computer.take();
    for (const auto& bytes : cases)
    {
        computer.receive (1, bytes, at ("10.0.0.2"));
        EXPECT_THAT (computer.take(), IsEmpty()) << testing::PrintToString (bytes);
    }
    EXPECT_THAT (computer.peers(), IsEmpty());
    EXPECT_FALSE (computer.asksAlone (2, at ("10.0.0.2")));
}

TEST (DirectoryTables, AWholeNetworkMayAnswerAtOnce)
{
    Computer a ("A", "10.0.0.1", "10.0.0.255");
    a.tables.setNetworks ({ network ("10.0.255.255", 0xFFFF0000) });
    const auto comeTogether = [&] (double now, uint32_t first, const char* version = "1.0")
    {
        for (auto i = first; i < first + 300; ++i)
        {
            DirectoryNotice notice{ 1, SentTo::network, makeServer (("Peer " + std::to_string (i)).c_str()) };
            notice.identity.appVersion = version;
            auto bytes = writeDirectoryNotice (QTMNP_MT_DirectoryAnnounce, notice);
            a.tables.handleDatagram (now, bytes, BNetAddress (0x0A000100u + i, 37000));
        }
    };
    a.tables.queryAllNow (10);
    a.take();
    a.log.clear();
    a.changes = 0;
    comeTogether (10.5, 0);
    a.tables.maintain (12);
    a.take();
    EXPECT_EQ (a.peers().size(), 300u);
    EXPECT_EQ (a.changes, 1);
    EXPECT_EQ (a.log.size(), 201u) << "two lines for each of 100";
    EXPECT_EQ (a.log.back(), "A added 200 more remote identities");

    comeTogether (14, 300);
    EXPECT_EQ (a.peers().size(), 400u) << "Nobody has asked them.";

    a.take();
    a.changes = 0;
    comeTogether (15, 0);
    a.take();
    EXPECT_EQ (a.changes, 0);
    comeTogether (16, 0, "2.0");
    a.take();
    EXPECT_EQ (a.changes, 1) << "They have another version.";
}

TEST (DirectoryTables, ExpectedPeersFindRoomInAFlood)
{
    DirectoryTables tables ("A",
                            [] (const Tr::NetMidiIdentity& peer) {
                                return Acquaintance{ peer.name == "Friend", {} };
                            });
    tables.setNetworks ({ network ("10.0.0.255") });
    double now = 1;
    const auto receive = [&] (const std::string& name, uint32_t host)
    {
        auto bytes = announce (name.c_str(), SentTo::network);
        tables.handleDatagram (now += 0.011, bytes, BNetAddress (0x0A000000u + host, 37000));
    };
    const auto isFriendAt = [&] (uint32_t host)
    {
        const auto peers = tables.getPeers();
        return std::any_of (peers.begin(), peers.end(),
                            [&] (const auto& peer)
                            { return peer.name == "Friend" && peer.address.ipv4() == 0x0A000000u + host; });
    };

    for (uint32_t i = 0; i < 1100; ++i)
        receive ("Forged " + std::to_string (i), 100 + i % 100);
    const auto full = tables.countEntries();
    receive ("Somebody", 2);
    EXPECT_EQ (tables.countEntries(), full);
    receive ("Friend", 2);
    EXPECT_TRUE (isFriendAt (2));
    EXPECT_EQ (tables.countEntries(), full);

    // A stranger who forges his address fills his own places.
    tables.forgetPeers();
    for (int i = 0; i < 20; ++i)
        receive ("Forged " + std::to_string (i), 2);
    receive ("Friend", 2);
    EXPECT_TRUE (isFriendAt (2));
}

TEST (DirectoryTables, AFloodLeavesBoundedTablesThatEmptyThemselves)
{
    Internet net;
    auto& a = net.add ("A", "10.0.0.1", "10.0.0.255");
    auto& b = net.add ("B", "10.0.0.2", "10.0.0.255");
    a.log.clear();

    const auto receive = [&] (std::vector<uint8_t> bytes, const BNetAddress& sender)
    { a.tables.handleDatagram (net.now, bytes, sender); };

    const auto carried = net.carried;
    for (int i = 0; i < 40000; ++i)
    {
        const auto name = "Forged " + std::to_string (i);
        const BNetAddress forged (0x0A000000u + 0x100u + static_cast<uint32_t> (i / 4), 37000);
        const BNetAddress neighbour (0x0A000003u + static_cast<uint32_t> (i % 200), 37000);
        receive (announce (name.c_str(), SentTo::host), forged);
        receive (announce (name.c_str(), SentTo::network), neighbour);
        receive (qtmnp::writeDirectoryQuery (SentTo::network), neighbour);
        receive (announce ("B", SentTo::network, 37000, QTMNP_MT_DirectoryWithdraw), forged);
        if (i % 100 == 0)
            net.run (0.25);
    }
    EXPECT_LT (a.tables.countEntries(), 1100u);
    EXPECT_LT (a.log.size(), 30000u);
    EXPECT_LT (net.carried - carried, 10000);
    EXPECT_THAT (a.peers(), Contains ("B 10.0.0.2:37000"));

    // Somebody new is found all the same once one stranger alone makes the noise.
    net.run (90);
    EXPECT_THAT (a.peers(), ElementsAre ("B 10.0.0.2:37000"));
    EXPECT_FALSE (a.asksAlone (net.now, BNetAddress (0x0A000100u, 37000)));
    for (int i = 0; i < 20000; ++i)
        a.receive (net.now += 0.0001, announce (std::to_string (i).c_str(), SentTo::network),
                   at ("10.0.0.3"));
    EXPECT_EQ (a.peers().size(), 17u);
    net.add ("C", "10.0.0.4", "10.0.0.255");
    EXPECT_THAT (a.peers(), Contains ("C 10.0.0.4:37000"));
    EXPECT_THAT (b.peers(), Contains ("C 10.0.0.4:37000"));
}
