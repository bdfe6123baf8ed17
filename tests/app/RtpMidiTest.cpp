// ctest: timeout=300
#include "app/Computers.h"

using std::chrono::seconds;
using namespace support;

namespace
{

std::string makeSysEx (int size)
{
    std::vector<uint8_t> bytes (static_cast<size_t> (size));
    for (size_t i = 0; i < bytes.size(); ++i)
        bytes[i] = static_cast<uint8_t> (i / 50 & 0x7F);
    bytes.front() = 0xF0;
    bytes.back() = 0xF7;
    return Tarv::BString::hexDump (bytes.data(), size).c_str();
}

// Two computers that play by RTP-MIDI.
class RtpMidiTest : public testing::Test
{
protected:
    void SetUp() override
    {
        if (const auto reason = NetworkHosts::whyMissing(); ! reason.empty())
            GTEST_SKIP() << reason;
        hosts.emplace (3);
        server.emplace (*hosts, 0);
        client.emplace (*hosts, 1);
    }

    static std::unique_ptr<HostProcess> startHub (const Computer& computer, Words words = {})
    {
        auto hub = computer.start (words);
        EXPECT_TRUE (hub->waitForLine ("MIDIManager started.")) << hub->output();
        return hub;
    }

    static void end (HostProcess& hub)
    {
        hub.send (SIGTERM);
        EXPECT_TRUE (hub.waitForLine ("MIDIManager stopped.")) << hub.output();
        EXPECT_EQ (hub.wait(), 0);
    }

    // The client calls, and the user of the server lets it in.
    void connect (HostProcess& serving, HostProcess& connecting) const
    {
        client->command ({ "-rtpcConnect", server->name });
        ASSERT_TRUE (serving.waitForLine ("-rtphConnect host1")) << serving.output() << connecting.output();
        server->command ({ "-rtphConnect", client->name });
    }

    std::optional<NetworkHosts> hosts;
    std::optional<Computer> server, client;
};

} // namespace

TEST_F (RtpMidiTest, hubsFindEachOtherAndPlay)
{
    const auto serving = startHub (*server), connecting = startHub (*client);
    server->command ({ "-rtphEnableDiscoverable" });
    ASSERT_TRUE (connecting->waitForLine ("RTP-MIDI Client: device 'host0' discovered", seconds (5)))
        << serving->output() << connecting->output();
    connect (*serving, *connecting);
    {
        Instrument atServer (*server, *client), atClient (*client, *server);
        ASSERT_TRUE (atServer.join() && atClient.join()) << serving->output() << connecting->output();
        EXPECT_TRUE (reaches (atServer, atClient) && reaches (atClient, atServer));
        const auto dump = makeSysEx (65536);
        atServer.play (dump);
        atClient.play (dump);
        EXPECT_TRUE (atClient.hear (dump, seconds (10)));
        EXPECT_TRUE (atServer.hear (dump, seconds (10)));
    }
    end (*connecting);
    EXPECT_TRUE (serving->waitForLine ("session terminated", seconds (2))) << serving->output();
    end (*serving);
}
