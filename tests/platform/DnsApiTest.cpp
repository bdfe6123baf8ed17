#include "platform/dnsapi.h"

#include "platform/linux/utf16.h"
#include "support/NetworkHosts.h"

#include <arpa/inet.h>
#include <cstring>
#include <gmock/gmock.h>
#include <iostream>
#include <mutex>
#include <netinet/in.h>
#include <sys/socket.h>

using support::HostProcess;
using support::NetworkHosts;

namespace
{

const char type[] = "_midi2._udp.local";

void say (const std::string& line)
{
    static std::mutex lock;
    const std::lock_guard hold (lock);
    std::cout << line << std::endl;
}

std::string text (const char16_t* characters)
{
    return characters == nullptr ? "-" : platform::toUtf8 (characters);
}

std::string text4 (uint32_t address)
{
    char buffer[INET_ADDRSTRLEN];
    return inet_ntop (AF_INET, &address, buffer, sizeof buffer);
}

std::string describe (const DNS_RECORD& record)
{
    const auto line = record.dwTtl == 0 ? std::string ("gone ") : std::string();
    switch (record.wType)
    {
        case DNS_TYPE_PTR:
            return line + "PTR " + text (record.pNameHost);
        case DNS_TYPE_SRV:
            return line + "SRV " + text (record.pName) + " " + text (record.pNameTarget) + ":"
                   + std::to_string (record.wPort);
        case DNS_TYPE_TXT:
        {
            auto strings = line + "TXT " + text (record.pName);
            for (uint32_t i = 0; i < record.dwStringCount; ++i)
                strings += " " + text (record.pStringArray[i]);
            return strings;
        }
        case DNS_TYPE_A:
            return line + "A " + text (record.pName) + " " + text4 (record.ip4Address);
        default:
            return line + "other";
    }
}

// A program that prints what it finds until its input ends.
int browse()
{
    const auto name = platform::toUtf16 (type);
    DNS_SERVICE_BROWSE_REQUEST request{ 1, 0, name.c_str(),
                                        [] (uint32_t status, void*, DNS_RECORD* records)
                                        {
                                            if (status != 0)
                                                say ("status " + std::to_string (status));
                                            for (auto* record = records; record != nullptr;
                                                 record = record->pNext)
                                                say (describe (*record));
                                            DnsFree (records, DnsFreeRecordList);
                                        },
                                        nullptr };
    DNS_SERVICE_CANCEL cancel{};
    say ("browse " + std::to_string (DnsServiceBrowse (&request, &cancel)));
    for (std::string line; std::getline (std::cin, line);)
    {
        std::string addresses = "address";
        for (const auto& address : platform::lookUpLocalHost (line, true))
        {
            char buffer[INET6_ADDRSTRLEN];
            addresses +=
                std::string (" ")
                + inet_ntop (address.length == 4 ? AF_INET : AF_INET6, address.bytes, buffer, sizeof buffer);
        }
        say (addresses);
    }
    DnsServiceBrowseCancel (&cancel);
    return 0;
}

// A program that announces a service, with another port for each line of its input, and withdraws it.
int announce (const std::string& name, uint16_t port)
{
    const auto fullName = platform::toUtf16 (name + "." + type);
    char host[64] = {};
    gethostname (host, sizeof host - 1);
    const char16_t* keys[] = { u"UMPEndpointName", u"Flag" };
    const char16_t* values[] = { u"Größe", nullptr };
    const auto make = [&] (uint16_t newPort)
    {
        return DnsServiceConstructInstance (fullName.c_str(), platform::toUtf16 (host).c_str(), nullptr,
                                            nullptr, newPort, 0, 0, 2, keys, values);
    };
    DNS_SERVICE_REGISTER_REQUEST request{ 1, 0, make (port),
                                          [] (uint32_t status, void*, DNS_SERVICE_INSTANCE* instance)
                                          {
                                              say ("registered " + std::to_string (status) + " "
                                                   + text (instance == nullptr ? nullptr
                                                                               : instance->instanceName));
                                              DnsServiceFreeInstance (instance);
                                          },
                                          nullptr };
    DNS_SERVICE_CANCEL cancel{};
    say ("register " + std::to_string (DnsServiceRegister (&request, &cancel)));
    for (std::string line; std::getline (std::cin, line);)
    {
        DnsServiceFreeInstance (request.instance);
        request.instance = make (static_cast<uint16_t> (std::stoi (line)));
        DnsServiceRegister (&request, &cancel);
    }
    say ("withdrawn " + std::to_string (DnsServiceDeRegister (&request)));
    DnsServiceRegisterCancel (&cancel);
    DnsServiceFreeInstance (request.instance);
    return 0;
}

class DnsApiTest : public testing::Test
{
protected:
    void SetUp() override
    {
        if (const auto reason = NetworkHosts::whyMissing(); ! reason.empty())
            GTEST_SKIP() << reason;
    }
};

#define EXPECT_LINE(process, line) EXPECT_TRUE ((process)->waitForLine (line)) << (process)->output()

TEST_F (DnsApiTest, programsOnSeveralComputersFindEachOther)
{
    NetworkHosts hosts (3);
    hosts.pullCable (2);
    auto late = hosts.start (2, [] { return announce ("Late", 5007); });
    auto browser = hosts.start (1, browse);
    auto one = hosts.start (0, [] { return announce ("Studio 1.5", 5004); });
    auto other = hosts.start (1, [] { return announce ("Studio 1.5", 5005); });
    auto third = hosts.start (1, [] { return announce ("Third", 5006); });
    EXPECT_LINE (late, "registered 0 Late");
    hosts.plugCable (2);

    EXPECT_LINE (browser, "SRV Third._midi2._udp.local host1.local:5006");
    EXPECT_LINE (third, "registered 0 Third._midi2._udp.local");
    third->writeLine ("6000");
    EXPECT_LINE (browser, "SRV Third._midi2._udp.local host1.local:6000");
    EXPECT_LINE (browser, "TXT Third._midi2._udp.local UMPEndpointName=Größe Flag");
    EXPECT_EQ (third->finish(), 0);
    EXPECT_LINE (browser, "gone PTR Third._midi2._udp.local");

    EXPECT_LINE (one, "registered 0 ");
    EXPECT_LINE (other, "registered 0 ");
    EXPECT_THAT (one->output() + other->output(),
                 testing::AllOf (testing::HasSubstr ("registered 0 Studio 1.5._midi2._udp.local"),
                                 testing::HasSubstr ("registered 0 Studio 1.5 (2)._midi2._udp.local")));
    browser->writeLine ("host0.local");
    EXPECT_LINE (browser, "address 10.66.0.1 fd66::1");
    browser->writeLine ("nobody.local");
    EXPECT_LINE (browser, "address");

    // Its cable was out while it began.
    EXPECT_LINE (browser, "SRV Late._midi2._udp.local host2.local:5007");
    EXPECT_LINE (browser, "A host2.local 10.66.0.3");
    for (auto* process : { &late, &one, &other, &browser })
        EXPECT_EQ ((*process)->finish(), 0);
}

TEST_F (DnsApiTest, worksWithTheLoopbackInterfaceAlone)
{
    NetworkHosts hosts (1);
    hosts.pullCable (0);
    auto browser = hosts.start (0, browse);
    auto one = hosts.start (0, [] { return announce ("One", 5004); });
    EXPECT_LINE (browser, "SRV One._midi2._udp.local host0.local:5004");
    EXPECT_LINE (browser, "A host0.local 127.0.0.1");
}

TEST_F (DnsApiTest, browsesWhileAnotherProgramKeepsThePort)
{
    NetworkHosts hosts (2);
    auto one = hosts.start (1, [] { return announce ("One", 5004); });
    EXPECT_LINE (one, "registered 0 One");

    auto holder = hosts.start (
        0,
        []
        {
            sockaddr_in place{};
            place.sin_family = AF_INET;
            place.sin_port = htons (5353);
            const auto holding = socket (AF_INET, SOCK_DGRAM, 0);
            const auto holding6 = socket (AF_INET6, SOCK_DGRAM, 0);
            sockaddr_in6 place6{};
            place6.sin6_family = AF_INET6;
            place6.sin6_port = place.sin_port;
            const int on = 1;
            setsockopt (holding6, IPPROTO_IPV6, IPV6_V6ONLY, &on, sizeof on);
            say (std::to_string (bind (holding, reinterpret_cast<sockaddr*> (&place), sizeof place)
                                 + bind (holding6, reinterpret_cast<sockaddr*> (&place6), sizeof place6)));
            std::cin.get();
            return 0;
        });
    ASSERT_EQ (holder->readLine(), "0");
    auto other = hosts.start (0, [] { return announce ("Other", 5004); });
    EXPECT_LINE (other, "register 10048");
    auto browser = hosts.start (0, browse);
    EXPECT_LINE (browser, "PTR One._midi2._udp.local");
    EXPECT_LINE (browser, "SRV One._midi2._udp.local host1.local:5004");
}

TEST_F (DnsApiTest, getsAlongWithAnotherImplementation)
{
    NetworkHosts hosts (2);
    auto peer = hosts.startZeroconf (1);
    peer->writeLine ("browse\t_midi2._udp.local.");
    peer->writeLine ("announce\tTheirs\t_midi2._udp.local.\t7000\tUMPEndpointName=A\tProductInstanceId=b");
    EXPECT_LINE (peer, "announced\tTheirs");

    auto browser = hosts.start (0, browse);
    auto ours = hosts.start (0, [] { return announce ("Ours", 5004); });
    auto rival = hosts.start (0, [] { return announce ("Theirs", 5005); });
    EXPECT_LINE (browser, "PTR Theirs._midi2._udp.local");
    EXPECT_LINE (peer, "found\tOurs._midi2._udp.local.\thost0.local.\t5004\t10.66.0.1,fd66::"
                       "1\tUMPEndpointName=Größe\tFlag=");
    EXPECT_LINE (rival, "registered 0 Theirs (2)._midi2._udp.local");

    // A program of theirs that wants our name gets another one.
    peer->writeLine ("announce\tOurs\t_midi2._udp.local.\t7001");
    EXPECT_LINE (peer, "announced\tOurs-2");

    peer->writeLine ("withdraw\tTheirs\t_midi2._udp.local.");
    EXPECT_LINE (browser, "gone PTR Theirs._midi2._udp.local");
    EXPECT_EQ (ours->finish(), 0);
    EXPECT_LINE (peer, "gone\tOurs._midi2._udp.local.");
}

TEST_F (DnsApiTest, refusesNamesThatDoNotFit)
{
    NetworkHosts hosts (1);
    auto tooLong = hosts.start (0, [] { return announce (std::string (64, 'x'), 5004); });
    EXPECT_LINE (tooLong, "register 123");
    auto longest = hosts.start (0, [] { return announce (std::string (63, 'x'), 5004); });
    EXPECT_LINE (longest, "register 9506");
}

} // namespace
