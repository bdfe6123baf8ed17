#include "platform/dnsapi.h"
#include "platform/linux/multicast_dns.h"

#include <functional>
#include <gmock/gmock.h>
#include <memory>

using namespace platform;
using namespace platform::dns;
using testing::ElementsAre;
using testing::IsEmpty;

namespace
{

const Name type{ "_midi2", "_udp", "local" };

Name instance (const std::string& label)
{
    return { label, type[0], type[1], type[2] };
}

Address ip4 (uint8_t last)
{
    return { 4, { 10, 0, 0, last } };
}

Service makeService (const std::string& name, const std::string& host, uint16_t port = 5004)
{
    Service service;
    service.name = instance (name);
    service.host = { host, "local" };
    service.port = port;
    service.strings = { "UMPEndpointName=Mix", "ProductInstanceId=a1" };
    return service;
}

Packet parse (const std::vector<uint8_t>& bytes)
{
    return read (bytes.data(), bytes.size()).value_or (Packet());
}

std::string describe (const Record& record)
{
    const auto ttl = record.ttl == 0 ? "-" : "";
    switch (record.type)
    {
        case DNS_TYPE_PTR:
            return ttl + ("PTR " + record.target[0]);
        case DNS_TYPE_SRV:
            return ttl
                   + ("SRV " + record.name[0] + " " + record.target[0] + ":" + std::to_string (record.port));
        case DNS_TYPE_TXT:
            return ttl + ("TXT " + record.name[0]);
        case DNS_TYPE_A:
            return ttl + ("A " + record.name[0] + " " + std::to_string (record.address[3]));
        default:
            return "AAAA " + record.name[0] + "%" + std::to_string (record.scope);
    }
}

struct Computer
{
    explicit Computer (uint8_t number) : engine (number), address (ip4 (number)) {}

    MulticastDns engine;
    Address address;
    uint32_t link = 1;
    std::vector<std::string> heard;                 // records that browsers reported
    std::vector<std::string> names;                 // services, each time that they were announced
    std::vector<std::pair<uint32_t, Service>> done; // of resolving: status and service
};

// Some computers on one wire, and the time, which stands still until the test moves it.
class MulticastDnsTest : public testing::Test
{
protected:
    Computer& add (uint8_t number, bool isPluggedIn = true)
    {
        auto& computer = *computers.emplace_back (std::make_unique<Computer> (number));
        if (isPluggedIn)
            plugIn (computer);
        return computer;
    }

    void plugIn (Computer& computer)
    {
        computer.engine.setLinks ({ { computer.link, 2, { computer.address } } }, { computer.address }, now);
    }

    void unplug (Computer& computer)
    {
        computer.engine.setLinks ({}, { computer.address }, now);
        ++computer.link;
    }

    void run (Time duration)
    {
        const auto end = now + duration;
        for (;;)
        {
            auto due = end;
            for (auto& computer : computers)
                due = std::min (due, computer->engine.nextDue());
            now = std::max (now, due);
            if (now >= end)
                break;
            for (auto& computer : computers)
                computer->engine.advance (now);
            deliver();
            ASSERT_LT (++steps, 20000) << "the engines never come to rest";
        }
    }

    void deliver()
    {
        for (auto isBusy = true; isBusy;)
        {
            isBusy = false;
            for (auto& sender : computers)
                for (auto& packet : sender->engine.takePackets())
                {
                    isBusy = true;
                    ++packetCount;
                    if (packet.receiver)
                    {
                        direct.push_back (parse (packet.bytes));
                        continue;
                    }
                    sent.push_back (packet.bytes);
                    for (auto& receiver : computers)
                        if (! isLost (*sender, *receiver))
                            receiver->engine.receive (receiver->link, { sender->address, multicastPort },
                                                      packet.bytes.data(), packet.bytes.size(), now);
                }
            for (auto& computer : computers)
                collect (*computer);
        }
    }

    void collect (Computer& computer)
    {
        for (auto& result : computer.engine.takeResults())
        {
            for (const auto& record : result.records)
                computer.heard.push_back (describe (record));
            if (result.request == resolving)
                computer.done.emplace_back (result.status, result.service);
            else if (result.records.empty() && result.request < lookingUp)
                computer.names.push_back (result.service.name[0] + " on " + result.service.host[0]);
        }
    }

    void receive (Computer& computer, const Packet& packet, uint16_t port = multicastPort)
    {
        const auto bytes = write (packet);
        computer.engine.receive (computer.link, { ip4 (99), port }, bytes.data(), bytes.size(), now);
        deliver();
    }

    static constexpr uint64_t browsing = 1, announcing = 2, resolving = 50, lookingUp = 60;

    Time now = 1000000;
    std::vector<std::unique_ptr<Computer>> computers;
    std::vector<std::vector<uint8_t>> sent;
    std::vector<Packet> direct;
    std::function<bool (Computer&, Computer&)> isLost = [] (Computer&, Computer&) { return false; };
    int packetCount = 0, steps = 0;
};

Packet response (std::vector<Record> answers)
{
    Packet packet;
    packet.isResponse = true;
    packet.answers = std::move (answers);
    return packet;
}

Packet question (const Name& name, uint16_t recordType)
{
    Packet packet;
    packet.questions = { { name, recordType } };
    return packet;
}

Record record (const Name& name, uint16_t recordType, uint32_t ttl = 120)
{
    Record made;
    made.name = name;
    made.type = recordType;
    made.ttl = ttl;
    return made;
}

Record pointerTo (const std::string& name, uint32_t ttl = 4500)
{
    auto made = record (type, DNS_TYPE_PTR, ttl);
    made.target = instance (name);
    return made;
}

Record serverOf (const std::string& name, const std::string& host, uint16_t port)
{
    auto made = record (instance (name), DNS_TYPE_SRV);
    made.target = { host, "local" };
    made.port = port;
    made.flush = true;
    return made;
}

Record addressOf (const std::string& host, uint8_t last)
{
    auto made = record ({ host, "local" }, DNS_TYPE_A);
    made.address = ip4 (last).bytes;
    made.flush = true;
    return made;
}

const char studioResponse[] =
    "000084000000000100000003065F6D69646932045F756470056C6F63616C00000C000100001194000D0A"
    "53747564696F20312E35C00CC0290021800100000078000F00000000138C0673747564696FC018C02900"
    "10800100001194002913554D50456E64706F696E744E616D653D4D69781450726F64756374496E737461"
    "6E636549643D6131C048000180010000007800040A000007";

std::string toHex (const std::vector<uint8_t>& bytes)
{
    std::string text;
    for (const auto byte : bytes)
        for (const auto digit : { byte >> 4, byte & 15 })
            text += "0123456789ABCDEF"[digit];
    return text;
}

TEST_F (MulticastDnsTest, answersAQuestionWithTheExpectedBytes)
{
    auto& studio = add (7);
    studio.engine.responder().announce (announcing, makeService ("Studio 1.5", "studio"), 0, now);
    run (5000);
    sent.clear();

    receive (studio, question (type, DNS_TYPE_PTR));
    run (200);
    ASSERT_EQ (sent.size(), 1u);
    EXPECT_EQ (toHex (sent[0]), studioResponse);
}

TEST_F (MulticastDnsTest, brokenPacketsChangeNothing)
{
    auto& listener = add (1);
    listener.engine.browser().browse (browsing, type, 0, now);
    listener.engine.responder().announce (announcing, makeService ("Mine", "mine"), 0, now);
    run (5000);
    listener.heard.clear();
    sent.clear();

    const auto good = write (response ({ pointerTo ("Other"), serverOf ("Other", "other", 1),
                                         addressOf ("other", 2), serverOf ("Mine", "other", 1) }));
    std::vector<std::pair<std::string, std::vector<uint8_t>>> packets;
    for (size_t length = 0; length < good.size(); ++length)
        packets.push_back (
            { "cut at " + std::to_string (length), { good.begin(), good.begin() + long (length) } });

    const auto changed = [&] (const char* what, size_t place, std::vector<uint8_t> bytes)
    {
        auto packet = good;
        std::copy (bytes.begin(), bytes.end(), packet.begin() + long (place));
        packets.emplace_back (what, packet);
    };
    const size_t target = 12 + 19 + 10; // the target of the first record
    changed ("a pointer to itself", target + 6, { 0xC0, uint8_t (target + 6) });
    changed ("a pointer forwards", target + 6, { 0xC0, uint8_t (target + 20) });
    changed ("a pointer into the header", target + 6, { 0xC0, 2 });
    changed ("a label past the end of the data", target, { 40 });
    changed ("an unknown kind of label", target, { 0x85 });
    changed ("data past the end", target - 2, { 0x7F, 0xFF });
    changed ("data that are too long for the record", target - 2, { 0, 9 });
    changed ("an error", 3, { 3 });

    for (const auto& [what, bytes] : packets)
    {
        listener.engine.receive (1, { ip4 (9), multicastPort }, bytes.data(), bytes.size(), now);
        deliver();
        EXPECT_THAT (listener.heard, IsEmpty()) << what;
    }
    run (2000);
    EXPECT_THAT (sent, IsEmpty());

    listener.engine.receive (1, { ip4 (9), multicastPort }, good.data(), good.size(), now);
    deliver();
    EXPECT_THAT (listener.heard,
                 ElementsAre ("PTR Other", "SRV Other other:1", "SRV Mine other:1", "A other 2"));
}

TEST_F (MulticastDnsTest, randomBytesDoNoHarm)
{
    auto& listener = add (1);
    listener.engine.browser().browse (browsing, type, 0, now);
    listener.engine.responder().announce (announcing, makeService ("Mine", "mine"), 0, now);
    run (5000);

    std::minstd_rand random (5);
    const auto good = write (response ({ pointerTo ("Other"), serverOf ("Other", "other", 1) }));
    for (int round = 0; round < 20000; ++round)
    {
        auto bytes = good;
        for (auto changes = 1 + random() % 4; changes > 0; --changes)
            bytes[random() % bytes.size()] = static_cast<uint8_t> (random());
        listener.engine.receive (1, { ip4 (9), multicastPort }, bytes.data(), bytes.size(), now);
        listener.engine.takePackets();
    }
}

TEST_F (MulticastDnsTest, twoFindEachOtherWithEveryThirdPacketLost)
{
    auto& one = add (1);
    auto& other = add (2);
    int count = 0;
    isLost = [&] (Computer& sender, Computer& receiver) { return &sender != &receiver && ++count % 3 == 0; };

    one.engine.responder().announce (announcing, makeService ("One", "one", 1001), 0, now);
    other.engine.responder().announce (announcing, makeService ("Other", "other", 1002), 0, now);
    one.engine.browser().browse (browsing, type, 0, now);
    other.engine.browser().browse (browsing, type, 0, now);
    run (6000);

    EXPECT_THAT (one.heard, testing::IsSupersetOf ({ "PTR Other", "SRV Other other:1002", "A other 2" }));
    EXPECT_THAT (other.heard, testing::IsSupersetOf ({ "PTR One", "SRV One one:1001", "A one 1" }));
    EXPECT_LT (packetCount, 60);
}

TEST_F (MulticastDnsTest, aSecondHubTakesTheNextName)
{
    struct Case
    {
        const char* what;
        const char *first, *second;
        Time between;
        std::vector<std::string> expected; // in any order
    };

    const Case cases[] = {
        { "one after the other", "Hub", "Hub", 5000, { "Hub on one", "Hub (2) on other" } },
        { "both at once", "Hub", "hub", 0, { "Hub on one", "hub (2) on other" } },
        { "while the first one asks", "Hub", "Hub", 400, { "Hub on one", "Hub (2) on other" } },
        { "a name with a number", "Hub (2)", "Hub (2)", 5000, { "Hub (2) on one", "Hub (3) on other" } },
        { "different names", "Hub", "Hut", 0, { "Hub on one", "Hut on other" } },
    };
    for (const auto& test : cases)
    {
        SCOPED_TRACE (test.what);
        computers.clear();
        auto& one = add (1);
        auto& other = add (2);
        one.engine.responder().announce (announcing, makeService (test.first, "one", 5005), 0, now);
        run (test.between);
        other.engine.responder().announce (announcing, makeService (test.second, "other", 5004), 0, now);
        run (10000);

        auto names = one.names;
        names.insert (names.end(), other.names.begin(), other.names.end());
        EXPECT_THAT (names, testing::UnorderedElementsAreArray (test.expected));
    }
}

// Both worked alone under one name, and then a cable joins them.
TEST_F (MulticastDnsTest, equalNamesPartWhenTheirNetworksMeet)
{
    auto& one = add (1);
    auto& other = add (2);
    isLost = [] (Computer& sender, Computer& receiver) { return &sender != &receiver; };
    one.engine.responder().announce (announcing, makeService ("Hub", "linux"), 0, now);
    other.engine.responder().announce (announcing, makeService ("Hub", "linux"), 0, now);
    run (5000);
    ASSERT_THAT (one.names, ElementsAre ("Hub on linux"));
    ASSERT_THAT (other.names, ElementsAre ("Hub on linux"));

    isLost = [] (Computer&, Computer&) { return false; };
    unplug (one);
    plugIn (one);
    run (60000);

    EXPECT_EQ (other.names.back(),
               one.names.back() == "Hub on linux-2" ? "Hub (2) on linux" : "Hub on linux");
    EXPECT_THAT (one.names.back(), testing::AnyOf ("Hub on linux-2", "Hub (2) on linux-2"));
    packetCount = 0;
    run (600000);
    EXPECT_EQ (packetCount, 0) << "they never settle";
}

TEST_F (MulticastDnsTest, aHostNameOfAnotherComputerIsLeftToIt)
{
    auto& one = add (1);
    one.engine.responder().announce (announcing, makeService ("One", "localhost"), 0, now);
    run (3000);
    auto& other = add (2);
    other.engine.responder().announce (announcing, makeService ("Other", "linux"), 0, now);
    run (3000);
    EXPECT_THAT (one.names, ElementsAre ("One on linux"));
    EXPECT_THAT (other.names, ElementsAre ("Other on linux-2"));
}

TEST_F (MulticastDnsTest, aServiceThatChangesOrGoesIsHeard)
{
    auto& one = add (1);
    auto& other = add (2);
    other.engine.browser().browse (browsing, type, 0, now);
    one.engine.responder().announce (announcing, makeService ("One", "one", 1001), 0, now);
    run (5000);

    other.heard.clear();
    one.engine.responder().change (announcing, makeService ("One", "one", 1002), now);
    deliver();
    EXPECT_THAT (other.heard, testing::Contains ("SRV One one:1002"));
    run (5000);
    EXPECT_THAT (one.names, ElementsAre ("One on one", "One on one"));

    other.heard.clear();
    one.engine.responder().withdraw (announcing, now);
    deliver();
    EXPECT_THAT (other.heard, ElementsAre ("-PTR One", "-SRV One one:1002", "-TXT One"));
    run (5000);
    EXPECT_EQ (other.heard.size(), 3u);
}

TEST_F (MulticastDnsTest, anOldAddressGoesOneSecondAfterTheNewOneCame)
{
    auto& one = add (1);
    auto& other = add (2);
    other.engine.browser().browse (browsing, type, 0, now);
    one.engine.responder().announce (announcing, makeService ("One", "one"), 0, now);
    run (10000);

    other.heard.clear();
    one.address = ip4 (77);
    plugIn (one);
    deliver();
    EXPECT_THAT (other.heard, ElementsAre ("A one 77"));
    run (950);
    EXPECT_EQ (other.heard.size(), 1u);
    run (100);
    EXPECT_THAT (other.heard, testing::UnorderedElementsAre ("A one 77", "A one 77", "-A one 1"));
}

TEST_F (MulticastDnsTest, anIntruderCannotHoldTheNameForLong)
{
    auto& one = add (1);
    one.engine.responder().announce (announcing, makeService ("Hub", "one"), 0, now);
    run (5000);
    packetCount = 0;
    for (int i = 0; i < 100; ++i)
    {
        receive (one, response ({ serverOf ("Hub", "thief", uint16_t (i)) }));
        run (100);
    }
    EXPECT_LT (packetCount, 60);
    run (20000);
    EXPECT_THAT (one.names.back(), testing::StartsWith ("Hub"));
}

TEST_F (MulticastDnsTest, resolvesAServiceAndItsHost)
{
    auto& one = add (1);
    auto& other = add (2);
    one.engine.responder().announce (announcing, makeService ("Studio 1.5", "one", 1001), 0, now);
    run (5000);

    other.engine.browser().resolve (resolving, fromText ("Studio 1.5._midi2._udp.local"), 0, now);
    run (100);
    ASSERT_EQ (other.done.size(), 1u);
    const auto& [status, service] = other.done[0];
    EXPECT_EQ (status, 0u);
    EXPECT_EQ (toText (service.host), "one.local");
    EXPECT_EQ (service.port, 1001);
    EXPECT_THAT (service.strings, ElementsAre ("UMPEndpointName=Mix", "ProductInstanceId=a1"));
    ASSERT_TRUE (service.address);
    EXPECT_EQ (service.address->address, ip4 (1).bytes);

    other.engine.browser().resolve (resolving, instance ("Nobody"), 0, now);
    run (2900);
    EXPECT_EQ (other.done.size(), 1u);
    run (200);
    ASSERT_EQ (other.done.size(), 2u);
    EXPECT_EQ (other.done[1].first, 1460u);

    other.heard.clear();
    other.engine.browser().lookUp (lookingUp, { "ONE", "local" }, true, now);
    run (200);
    EXPECT_THAT (other.heard, ElementsAre ("A one 1"));
}

TEST_F (MulticastDnsTest, answersWhatWasAskedAndNoMore)
{
    auto& one = add (7);
    one.engine.responder().announce (announcing, makeService ("One", "one"), 0, now);
    run (5000);
    sent.clear();

    const auto answersTo = [&] (const Packet& packet, uint16_t port = multicastPort)
    {
        sent.clear();
        receive (one, packet, port);
        run (1500);
        std::vector<std::string> told;
        for (const auto& bytes : sent)
        {
            const auto reply = parse (bytes);
            for (const auto& answer : reply.answers)
                told.push_back (describe (answer));
        }
        return told;
    };
    EXPECT_THAT (answersTo (question ({ "_services", "_dns-sd", "_udp", "local" }, DNS_TYPE_PTR)),
                 ElementsAre ("PTR _midi2"));
    EXPECT_THAT (answersTo (question (instance ("one"), typeAny)),
                 ElementsAre ("SRV One one:5004", "TXT One"));
    EXPECT_THAT (answersTo (question ({ "ONE", "local" }, DNS_TYPE_A)), ElementsAre ("A one 7"));
    EXPECT_THAT (answersTo (question ({ "one", "local" }, DNS_TYPE_AAAA)), IsEmpty());
    EXPECT_THAT (answersTo (question (instance ("other"), typeAny)), IsEmpty());

    auto knowing = question (type, DNS_TYPE_PTR);
    knowing.answers = { pointerTo ("One", 4000) };
    EXPECT_THAT (answersTo (knowing), IsEmpty());
    knowing.answers = { pointerTo ("One", 1000) };
    EXPECT_THAT (answersTo (knowing), ElementsAre ("PTR One"));

    // A simple asker gets an answer of its own, which a cache doesn't keep for long.
    auto simple = question (type, DNS_TYPE_PTR);
    simple.id = 4711;
    EXPECT_THAT (answersTo (simple, 40000), IsEmpty());
    ASSERT_EQ (direct.size(), 1u);
    EXPECT_EQ (direct[0].id, 4711);
    ASSERT_EQ (direct[0].questions.size(), 1u);
    EXPECT_TRUE (isSame (direct[0].questions[0].name, type));
    ASSERT_EQ (direct[0].additionals.size(), 3u);
    EXPECT_EQ (direct[0].additionals[0].ttl, 10u);
    EXPECT_FALSE (direct[0].additionals[0].flush);

    // Ten who ask at once hear one answer.
    sent.clear();
    for (int i = 0; i < 10; ++i)
        receive (one, question (type, DNS_TYPE_PTR));
    run (3000);
    EXPECT_EQ (sent.size(), 1u);
}

TEST_F (MulticastDnsTest, reportsOnlyWhatBelongsToTheType)
{
    auto& listener = add (1);
    listener.engine.browser().browse (browsing, type, 0, now);
    auto foreign = record ({ "_http", "_tcp", "local" }, DNS_TYPE_PTR);
    foreign.target = { "Printer", "_http", "_tcp", "local" };
    auto stray = record (type, DNS_TYPE_PTR);
    stray.target = foreign.target;
    auto linkLocal = record ({ "other", "local" }, DNS_TYPE_AAAA);
    linkLocal.address = { 0xFE, 0x80 };
    receive (listener, response ({ addressOf ("other", 2), linkLocal, addressOf ("stranger", 3),
                                   serverOf ("Other", "other", 1), foreign, stray, pointerTo ("Other") }));
    EXPECT_THAT (listener.heard, ElementsAre ("PTR Other", "SRV Other other:1", "A other 2", "AAAA other%2"));

    // Some programs cut a name at its dots.
    listener.heard.clear();
    auto cut = pointerTo ("Desk 1");
    cut.target.insert (cut.target.begin() + 1, "5");
    receive (listener, response ({ cut }));
    EXPECT_THAT (listener.heard, ElementsAre ("PTR Desk 1.5"));

    listener.heard.clear();
    receive (listener, response ({ pointerTo ("Fake") }), 40000);
    EXPECT_THAT (listener.heard, IsEmpty()) << "an answer from another port";

    for (int i = 0; i < 1000; ++i)
        receive (listener, response ({ pointerTo ("Flood " + std::to_string (i), 0xFFFFFFFF) }));
    EXPECT_EQ (listener.heard.size(), 198u);

    listener.heard.clear();
    now += 4501 * 1000;
    receive (listener, response ({ pointerTo ("Late") }));
    EXPECT_THAT (listener.heard, ElementsAre ("PTR Late"));
}

// Another program keeps the port to itself: questions carry a number, and only their answers count.
TEST_F (MulticastDnsTest, worksOverADirectLink)
{
    MulticastDns engine (1);
    engine.setLinks ({ { 1, 2, { ip4 (1) }, true } }, { ip4 (1) }, now);
    engine.browser().browse (browsing, type, 0, now);
    engine.advance (now + 200);
    const auto packets = engine.takePackets();
    ASSERT_EQ (packets.size(), 1u);

    auto answer = response ({ pointerTo ("Other", 10) });
    const auto reportsAfter = [&]
    {
        const auto bytes = write (answer);
        engine.receive (1, { ip4 (2), multicastPort }, bytes.data(), bytes.size(), now + 300);
        return engine.takeResults();
    };
    EXPECT_THAT (reportsAfter(), IsEmpty());
    const auto asked = parse (packets[0].bytes);
    answer.questions = asked.questions;
    EXPECT_THAT (reportsAfter(), IsEmpty());
    answer.id = asked.id;
    const auto results = reportsAfter();
    ASSERT_EQ (results.size(), 1u);
    EXPECT_EQ (results[0].records.at (0).ttl, 120u);
}

} // namespace
