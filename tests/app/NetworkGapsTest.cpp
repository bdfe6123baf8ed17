// ctest: timeout=300 address-only
#include "app/MusicOfNow.h"

#include <random>

// The network pauses while programs play together, two over each protocol.
using support::Computer;
using support::Instrument;

class NetworkGaps : public support::ComputersTest
{
};

TEST_F (NetworkGaps, leaveTheMusicOfNow)
{
    support::NetworkHosts hosts (4);
    const Computer one (hosts, 0), two (hosts, 1), three (hosts, 2), four (hosts, 3);
    const std::unique_ptr<support::HostProcess> hubs[] = {
        startHub (one, { "-netAllowAll" }),
        startHub (three, { "-nm2hAllowAll" }),
        startHub (two, { "-netConnect", "host0" }),
        startHub (four),
    };
    tells (*hubs[3], "Network MIDI 2.0 Client: device 'host2' discovered");
    four.command ({ "-nm2cConnect", "host2" });
    Instrument atOne (one, two), atTwo (two, one), atThree (three, four), atFour (four, three);
    for (auto* instrument : { &atOne, &atTwo, &atThree, &atFour })
        ASSERT_TRUE (instrument->join());
    ASSERT_TRUE (reaches (atOne, atTwo) && reaches (atTwo, atOne));
    ASSERT_TRUE (reaches (atThree, atFour) && reaches (atFour, atThree));

    const auto unplug = [&] { hosts.pullCable (1), hosts.pullCable (3); };
    const auto plug = [&] { hosts.plugCable (1), hosts.plugCable (3); };
    const auto seed = std::random_device{}();
    SCOPED_TRACE ("seed " + std::to_string (seed));
    std::mt19937 numbers (seed);
    support::Music music ({ &atOne, &atTwo, &atThree, &atFour });
    for (int i = 0; i < 20; ++i)
    {
        const auto random = std::uniform_real_distribution (0., 1.) (numbers);
        music.expectBackAfter ({ "pause", 1.5 * random * random, unplug, plug, 5 });
    }
    for (const double gap : { 4., 8. })
        music.expectBackAfter ({ "gap", gap, unplug, plug, 5 });
    music.end();
    for (const auto& hub : hubs)
        end (*hub);
}
