// ctest: timeout=300 address-only
#include "app/TwoHubs.h"

// The network pauses while both sides play.
using std::chrono::milliseconds;
using std::chrono::steady_clock;
using support::Computer;
using support::Instrument;
using support::NetworkHosts;
using support::Words;

namespace
{

using Seconds = std::chrono::duration<double>;

// Eight notes a second, each held for half a second, and a controller with each. All of them are numbered.
class Player
{
public:
    Player (Instrument& instrument, steady_clock::time_point start) : own (instrument), begin (start) {}

    static constexpr milliseconds interval{ 125 };
    static constexpr int held = 4; // so many intervals

    // Plays what is due by now, and notes what it hears.
    void work()
    {
        for (; ! hasFinished && begin + played * interval <= steady_clock::now(); ++played)
        {
            if (played >= held)
                own.play (message (0x80, played - held, 64));
            own.play (message (0x90, played, 64));
            own.play (message (0xB0 + played / 128, 20, played));
        }
        for (const auto& line : own.take (1000, milliseconds (1)))
            heard.push_back ({ Seconds (steady_clock::now() - begin).count(), line });
    }

    void finish()
    {
        hasFinished = true;
        for (int i = played - held; i < played; ++i)
            own.play (message (0x80, i, 64));
    }

    struct Heard
    {
        double time;
        std::string message;
    };

    std::vector<Heard> heard;
    int played = 0;

    static std::string message (int status, int number, int value)
    {
        return Tarv::BString::format ("%02X %02X %02X", status, number % 128, value % 128).c_str();
    }

private:
    Instrument& own;
    const steady_clock::time_point begin;
    bool hasFinished = false;
};

class NetworkGaps : public support::ComputersTest
{
protected:
    void expectMusicOfNow (const char* protocol, double gap, double longestReturn)
    {
        SCOPED_TRACE (std::string (protocol) + ", " + std::to_string (gap) + " s");
        Instrument atOne (*one, *two), atTwo (*two, *one);
        ASSERT_TRUE (atOne.join() && atTwo.join() && reaches (atOne, atTwo) && reaches (atTwo, atOne));
        const auto begin = steady_clock::now();
        Player players[] = { { atOne, begin }, { atTwo, begin } };
        const auto playUntil = [&] (double time)
        {
            while (Seconds (steady_clock::now() - begin).count() < time)
                for (auto& player : players)
                    player.work();
        };
        playUntil (2);
        hosts->pullCable (1);
        playUntil (2 + gap);
        hosts->plugCable (1);
        playUntil (2 + gap + longestReturn);
        for (auto& player : players)
            player.finish();
        playUntil (3 + gap + longestReturn);

        for (const auto& player : players)
        {
            double back = 1000, last = 0;
            size_t atOnce = 0;
            int controllers = 0;
            for (const auto& [time, message] : player.heard)
            {
                if (message.starts_with ("B"))
                {
                    EXPECT_EQ (message, Player::message (0xB0 + controllers / 128, 20, controllers));
                    ++controllers;
                }
                if (! message.starts_with ("90") || time < 2.5)
                    continue;
                // In time again: the note is one of the last half second.
                const auto number = std::stoi (message.substr (3, 2), nullptr, 16);
                const auto now = static_cast<int> (time / 0.125);
                const bool isOfNow = (now - number + 128) % 128 <= Player::held + 4;
                atOnce += ! isOfNow;
                if (isOfNow && last < 2 + gap && time > 2 + gap)
                    back = time - 2 - gap;
                last = time;
            }
            std::cout << protocol << ", " << gap << " s: back after " << back << " s, old notes: " << atOnce
                      << std::endl;
            EXPECT_LT (back, longestReturn);
            EXPECT_LE (atOnce, gap > 1 ? 2u : 10u);
            EXPECT_EQ (controllers, players[&player == players ? 1 : 0].played);
        }
        EXPECT_TRUE (atOne.isSilent() && atTwo.isSilent());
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
        expectMusicOfNow ("own protocol", gap, 5);

    one->command ({ "-netStop" });
    two->command ({ "-netStop", "-nm2cConnect", "host0" });
    expectMusicOfNow ("Network MIDI 2.0", 8, 5);
    storyOf (*serving);
    storyOf (*calling);
    end (*calling);
    end (*serving);
}
