#pragma once

#include "app/Computers.h"

// Two programs play together while something happens to the network.
namespace support
{

using Seconds = std::chrono::duration<double>;

// Eight notes a second, each held for half a second, and a controller with each. All of them are numbered.
class Player
{
public:
    Player (Instrument& instrument, std::chrono::steady_clock::time_point start) :
        own (instrument),
        begin (start)
    {
    }

    static constexpr std::chrono::milliseconds interval{ 125 };
    static constexpr int held = 4; // so many intervals

    // Plays what is due by now, and notes what it hears.
    void work()
    {
        for (; ! hasFinished && begin + played * interval <= std::chrono::steady_clock::now(); ++played)
        {
            if (played >= held)
                own.play (message (0x80, played - held, 64));
            own.play (message (0x90, played, 64));
            own.play (message (0xB0 + played / 128, 20, played));
        }
        for (const auto& line : own.take (1000, std::chrono::milliseconds (1)))
            heard.push_back ({ Seconds (std::chrono::steady_clock::now() - begin).count(), line });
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
    const std::chrono::steady_clock::time_point begin;
    bool hasFinished = false;
};

// What happens to the network. A session that lasts loses nothing but notes.
struct Fault
{
    const char* name;
    double duration;
    std::function<void()> begin, end;
    double longestReturn;
    bool endsSession = false;
};

// Both hear in time again what the other plays, and no old notes. What is no note gets lost only with a
// session.
inline void expectMusicOfNow (Instrument& atOne, Instrument& atTwo, const Fault& fault)
{
    const auto gap = fault.duration;
    SCOPED_TRACE (std::string (fault.name) + ", " + std::to_string (gap) + " s");
    const auto begin = std::chrono::steady_clock::now();
    Player players[] = { { atOne, begin }, { atTwo, begin } };
    const auto playUntil = [&] (double time)
    {
        while (Seconds (std::chrono::steady_clock::now() - begin).count() < time)
            for (auto& player : players)
                player.work();
    };
    const auto repaired = 2 + gap, end = repaired + fault.longestReturn + 1;
    playUntil (2);
    fault.begin();
    playUntil (repaired);
    fault.end();
    playUntil (end);
    for (auto& player : players)
        player.finish();
    playUntil (end + 1);

    for (const auto& player : players)
    {
        double back = 0, last = 2;
        size_t atOnce = 0;
        int controllers = 0;
        for (const auto& [time, message] : player.heard)
        {
            if (message.starts_with ("B") && ! fault.endsSession)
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
            if (! isOfNow)
                continue;
            if (time - last > 0.5 && time > repaired)
                back = time - repaired;
            last = time;
        }
        if (last < end - 0.5)
            back = 1000;
        std::cout << fault.name << ", " << gap << " s: back after " << back << " s, old notes: " << atOnce
                  << std::endl;
        EXPECT_LT (back, fault.longestReturn);
        // What was played meanwhile may come in pieces: then the notes begin that are held at the end of the
        // first.
        EXPECT_LE (atOnce, static_cast<size_t> (gap > 1 ? Player::held : 10));
        EXPECT_EQ (controllers, fault.endsSession ? 0 : players[&player == players ? 1 : 0].played);
    }
    EXPECT_TRUE (atOne.isSilent() && atTwo.isSilent());
}

} // namespace support
