// ctest: timeout=300
#include "app/TwoHubs.h"

using std::chrono::seconds;
using support::Computer;
using support::Instrument;
using support::NetworkHosts;
using support::TypedCommands;

// Music programs look only once, when they start, for the ports with which a song was saved.
class SavedSongs : public support::ComputersTest, public testing::WithParamInterface<support::ProtocolWords>
{
};

TEST_P (SavedSongs, playWhicheverComputerIsSwitchedOnFirst)
{
    const auto& protocol = GetParam();
    NetworkHosts hosts (2);
    const Computer server (hosts, 0), client (hosts, 1);
    {
        auto serverWords = protocol.discoverable;
        serverWords.push_back (protocol.hosts + "AllowAll");
        const auto serving = startHub (server, serverWords), connecting = startHub (client);
        ASSERT_TRUE (connecting->waitForLine ("'host0' discovered")) << connecting->output();
        client.command ({ protocol.clients + "Connect", server.name });
        ASSERT_TRUE (playTogether (server, client));
        end (*connecting); // not every protocol lets a client say at its end that it will be back
        end (*serving);
    }
    for (const bool isServerFirst : { true, false })
    {
        SCOPED_TRACE (isServerFirst ? "the called computer starts first"
                                    : "the calling computer starts first");
        const auto &first = isServerFirst ? server : client, &second = isServerFirst ? client : server;
        const auto early = startHub (first);
        Instrument song (first, second);
        ASSERT_TRUE (song.join()) << storyOf (*early);
        const auto late = startHub (second);
        Instrument other (second, first);
        ASSERT_TRUE (other.join()) << storyOf (*late);
        EXPECT_TRUE (reaches (song, other) && reaches (other, song)) << storyOf (*early) << storyOf (*late);
        end (*late);
        end (*early);
    }
}

INSTANTIATE_TEST_SUITE_P (
    OverAllProtocols, SavedSongs,
    testing::Values (support::ProtocolWords{ "-net", "-net" }, support::ProtocolWords{ "-nm2c", "-nm2h" },
                     support::ProtocolWords{ "-rtpc", "-rtph", { "-rtphEnableDiscoverable" } }));
