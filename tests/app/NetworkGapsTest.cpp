// ctest: timeout=300 address-only
#include "app/MusicOfNow.h"

// The network pauses while both sides play.
using support::Computer;
using support::Fault;
using support::Instrument;
using support::NetworkHosts;

namespace
{

class NetworkGaps : public support::ComputersTest
{
protected:
    Fault makeGap (const char* protocol, double duration)
    {
        return { protocol, duration, [this] { hosts->pullCable (1); }, [this] { hosts->plugCable (1); }, 5 };
    }

    void play (const Fault& fault)
    {
        Instrument atOne (*one, *two), atTwo (*two, *one);
        ASSERT_TRUE (atOne.join() && atTwo.join() && reaches (atOne, atTwo) && reaches (atTwo, atOne));
        expectMusicOfNow (atOne, atTwo, fault);
    }

    std::optional<NetworkHosts> hosts;
    std::optional<Computer> one, two;
};

} // namespace

TEST_F (NetworkGaps, leaveTheMusicOfNow)
{
    hosts.emplace (2);
    one.emplace (*hosts, 0);
    two.emplace (*hosts, 1);
    auto serving = startHub (*one, { "-netAllowAll", "-nm2hAllowAll" });
    auto calling = startHub (*two, { "-netConnect", "host0" });
    for (const double gap : { 0.5, 4., 8. })
        play (makeGap ("own protocol", gap));

    one->command ({ "-netStop" });
    two->command ({ "-netStop", "-nm2cConnect", "host0" });
    play (makeGap ("Network MIDI 2.0", 8));
    storyOf (*serving);
    storyOf (*calling);
    end (*calling);
    end (*serving);
}
