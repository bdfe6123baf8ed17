#include "platform/DnsWire.h"

using namespace dns_wire;
using testing::ElementsAre;
using testing::IsEmpty;

namespace
{

using MulticastDnsTest = DnsWire;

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
    studio.engine.responder().announce (announcing, makeService ("Studio 1.5", "studio"), now);
    run (5000);
    sent.clear();

    receive (studio, question (type, typePtr));
    run (200);
    ASSERT_EQ (sent.size(), 1u);
    EXPECT_EQ (toHex (sent[0]), studioResponse);
}

TEST_F (MulticastDnsTest, randomBytesDoNoHarm)
{
    auto& listener = add (1);
    listener.engine.browser().search (searching, type, now);
    listener.engine.responder().announce (announcing, makeService ("Mine", "mine"), now);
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

TEST_F (MulticastDnsTest, aSecondHubTakesTheNextName)
{
    struct Case
    {
        const char* what;
        const char *first, *second;
        Time between;
        const char *firstName, *secondName; // the names that they get
    };

    const Case cases[] = {
        { "one after the other", "Hub", "Hub", 5000, "Hub", "Hub (2)" },
        { "both at once", "Hub", "hub", 0, "Hub", "hub (2)" },
        { "while the first one asks", "Hub", "Hub", 400, "Hub", "Hub (2)" },
        { "a name with a number", "Hub (2)", "Hub (2)", 5000, "Hub (2)", "Hub (3)" },
        { "different names", "Hub", "Hut", 0, "Hub", "Hut" },
    };
    for (const auto& test : cases)
    {
        SCOPED_TRACE (test.what);
        computers.clear();
        auto& one = add (1);
        auto& other = add (2);
        one.engine.responder().announce (announcing, makeService (test.first, "one", 5005), now);
        run (test.between);
        other.engine.responder().announce (announcing, makeService (test.second, "other", 5004), now);
        run (10000);

        EXPECT_THAT (one.names, ElementsAre (test.firstName));
        EXPECT_THAT (other.names, ElementsAre (test.secondName));
    }
}

// Both computers used the same name while they were alone. Then a cable connects them.
TEST_F (MulticastDnsTest, equalNamesPartWhenTheirNetworksMeet)
{
    auto& one = add (1);
    auto& other = add (2);
    isLost = [] (Computer& sender, Computer& receiver) { return &sender != &receiver; };
    one.engine.responder().announce (announcing, makeService ("Hub", "linux"), now);
    other.engine.responder().announce (announcing, makeService ("Hub", "linux"), now);
    run (5000);
    ASSERT_THAT (one.names, ElementsAre ("Hub"));
    ASSERT_THAT (other.names, ElementsAre ("Hub"));

    auto& third = add (3);
    third.engine.browser().search (searching, type, now);
    isLost = [] (Computer&, Computer&) { return false; };
    unplug (one);
    plugIn (one);
    run (15000);
    EXPECT_THAT (third.found, testing::UnorderedElementsAre (testing::EndsWith (" linux-2:5004 1"),
                                                             testing::EndsWith (" linux:5004 2")));
    EXPECT_THAT ((std::vector{ one.names.back(), other.names.back() }),
                 testing::UnorderedElementsAre ("Hub", "Hub (2)"));

    third.engine.browser().cancel (searching);
    run (60000);
    packetCount = 0;
    run (600000);
    EXPECT_EQ (packetCount, 0) << "they never settle";
}

// The first computer has a second card, and its address there is the highest of all.
TEST_F (MulticastDnsTest, equalHostNamesPartAlsoIfOneComputerIsInAnotherNetworkToo)
{
    auto& one = add (1);
    auto& other = add (2);
    plugIn (one, ip4 (102));
    isLost = [] (Computer& sender, Computer& receiver) { return &sender != &receiver; };
    one.engine.responder().announce (announcing, makeService ("One", "linux"), now);
    other.engine.responder().announce (announcing, makeService ("Other", "linux"), now);
    run (5000);

    auto& third = add (3);
    third.engine.browser().search (searching, type, now);
    isLost = [] (Computer&, Computer&) { return false; };
    run (15000);
    EXPECT_THAT (third.found, testing::UnorderedElementsAre ("One linux-2:5004 1", "Other linux:5004 2"));
}

TEST_F (MulticastDnsTest, aHostNameOfAnotherComputerIsLeftToIt)
{
    auto& third = add (3);
    third.engine.browser().search (searching, type, now);
    add (1).engine.responder().announce (announcing, makeService ("One", "localhost"), now);
    run (3000);
    add (2).engine.responder().announce (announcing, makeService ("Other", "linux"), now);
    run (3000);
    EXPECT_THAT (third.found, ElementsAre ("One linux:5004 1", "Other linux-2:5004 2"));
}

// After a power cut, computers that still have the host name of their installation start at the same time.
TEST_F (MulticastDnsTest, equalComputersThatStartAtOnceAreSoonToldApart)
{
    auto& listener = add (9);
    listener.engine.browser().search (searching, type, now);
    for (uint8_t number : { 1, 2, 3 })
        add (number).engine.responder().announce (announcing, makeService ("Hub", "linux"), now);
    run (5000);
    EXPECT_THAT (listener.found,
                 testing::UnorderedElementsAre (testing::EndsWith (":5004 1"), testing::EndsWith (":5004 2"),
                                                "Hub linux:5004 3"));
}

// Each of them has the higher address in one of the two networks.
TEST_F (MulticastDnsTest, equalComputersInTwoNetworksAreSoonToldApart)
{
    auto& one = add (1);
    auto& other = add (2);
    plugIn (one, ip4 (102));
    plugIn (other, ip4 (101));
    one.engine.responder().announce (announcing, makeService ("One", "linux"), now);
    other.engine.responder().announce (announcing, makeService ("Other", "linux"), now);
    run (10000);
    EXPECT_THAT (one.names, ElementsAre ("One"));
    EXPECT_THAT (other.names, ElementsAre ("Other"));
}

TEST_F (MulticastDnsTest, anIntruderCannotHoldTheNameForLong)
{
    auto& one = add (1);
    one.engine.responder().announce (announcing, makeService ("Hub", "one"), now);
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

TEST_F (MulticastDnsTest, answersWhatWasAskedAndNoMore)
{
    auto& one = add (7);
    one.engine.responder().announce (announcing, makeService ("One", "one"), now);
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
    EXPECT_THAT (answersTo (question ({ "_services", "_dns-sd", "_udp", "local" }, typePtr)),
                 ElementsAre ("PTR _midi2"));
    EXPECT_THAT (answersTo (question (instance ("one"), typeAny)),
                 ElementsAre ("SRV One one:5004", "TXT One"));
    EXPECT_THAT (answersTo (question ({ "ONE", "local" }, typeA)), ElementsAre ("A one 7"));
    EXPECT_THAT (answersTo (question ({ "one", "local" }, typeAaaa)), IsEmpty());
    EXPECT_THAT (answersTo (question (instance ("other"), typeAny)), IsEmpty());

    auto knowing = question (type, typePtr);
    knowing.answers = { pointerTo ("One", 4000) };
    EXPECT_THAT (answersTo (knowing), IsEmpty());
    knowing.answers = { pointerTo ("One", 1000) };
    EXPECT_THAT (answersTo (knowing), ElementsAre ("PTR One"));

    // A simple client gets a separate answer, which a cache doesn't keep for long.
    auto simple = question (type, typePtr);
    simple.id = 4711;
    EXPECT_THAT (answersTo (simple, 40000), IsEmpty());
    ASSERT_EQ (direct.size(), 1u);
    EXPECT_EQ (direct[0].id, 4711);
    ASSERT_EQ (direct[0].questions.size(), 1u);
    EXPECT_TRUE (isSame (direct[0].questions[0].name, type));
    ASSERT_EQ (direct[0].additionals.size(), 3u);
    EXPECT_EQ (direct[0].additionals[0].ttl, 10u);
    EXPECT_FALSE (direct[0].additionals[0].flush);

    // Ten equal questions at once get one answer.
    sent.clear();
    for (int i = 0; i < 10; ++i)
        receive (one, question (type, typePtr));
    run (3000);
    EXPECT_EQ (sent.size(), 1u);
}

} // namespace
