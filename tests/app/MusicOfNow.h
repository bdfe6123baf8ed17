#pragma once

#include "app/Computers.h"

#include <future>

// Programs play together while the network has faults.
namespace support
{

using Seconds = std::chrono::duration<double>;

// Plays eight notes a second, each held for half a second, and a controller message with each. The notes and
// the controller messages are numbered.
class Player
{
public:
    Player (Instrument& itsInstrument, std::chrono::steady_clock::time_point start) :
        instrument (itsInstrument),
        begin (start),
        storyBefore (instrument.story().size())
    {
    }

    static constexpr std::chrono::milliseconds interval{ 125 };
    static constexpr int held = 4; // length of a note, in intervals

    // Plays what is due by now, and reads what has arrived.
    void work()
    {
        for (; begin + played * interval <= std::chrono::steady_clock::now(); ++played)
        {
            if (played >= held)
                instrument.play (message (0x80, played - held, 64));
            instrument.play (message (0x90, played, 64));
            instrument.play (message (0xB0 + played / 128, 20, played));
        }
        for (const auto& line : instrument.take (1000, std::chrono::milliseconds (1)))
            if (line.starts_with ("90"))
                hear (std::stoi (line.substr (3, 2), nullptr, 16));
    }

    void finish()
    {
        for (int i = played - held; i < played; ++i)
            instrument.play (message (0x80, i, 64));
    }

    // Call this after `other` has finished. Expects that no note is held. If `isWhole`, also expects all
    // controller messages in their order.
    void expectAllOf (const Player& other, bool isWhole)
    {
        EXPECT_TRUE (instrument.hear (message (0x80, other.played - 1, 64), std::chrono::seconds (10)));
        EXPECT_TRUE (instrument.isSilent());
        std::string controllers, expected;
        std::istringstream story (instrument.story().substr (storyBefore));
        for (std::string line; std::getline (story, line);)
            if (line.starts_with ("B"))
                controllers += line + "\n";
        for (int i = 0; i < other.played; ++i)
            expected += message (0xB0 + i / 128, 20, i) + "\n";
        EXPECT_TRUE (! isWhole || controllers == expected) << controllers;
    }

    // Call this after `other` has finished. Expects each of its notes once and in order. Notes with another
    // velocity are ignored.
    void expectEachNoteOf (const Player& other) const
    {
        std::string notes, expected;
        std::istringstream story (instrument.story().substr (storyBefore));
        for (std::string line; std::getline (story, line);)
            if (line.starts_with ("90") && line.ends_with (" 40"))
                notes += line + "\n";
        for (int i = 0; i < other.played; ++i)
            expected += message (0x90, i, 64) + "\n";
        EXPECT_EQ (notes, expected);
    }

    // Whether the other player's notes arrive in time now, and have done so for more than 0.2 s since
    // `since`.
    bool isInTime (double since) const
    {
        return lastInTime - std::max (inTimeSince, since) > 0.2 && now() - lastInTime < 0.5;
    }

    double now() const { return Seconds (std::chrono::steady_clock::now() - begin).count(); }

    double inTimeSince = 0;
    int oldNotes = 0;

private:
    static std::string message (int status, int number, int value)
    {
        return Tarv::BString::format ("%02X %02X %02X", status, number % 128, value % 128).c_str();
    }

    // A note from the last half second is in time. A busy computer may add another half second.
    void hear (int number)
    {
        const auto time = now();
        const bool isInTime = (static_cast<int> (time / 0.125) - number + 128) % 128 <= held + 4;
        oldNotes += ! isInTime;
        if (! isInTime)
            return;
        if (time - lastInTime > 0.5)
            inTimeSince = time;
        lastInTime = time;
    }

    Instrument& instrument;
    const std::chrono::steady_clock::time_point begin;
    const size_t storyBefore;
    int played = 0;
    double lastInTime = 0;
};

// A fault of the network. Times are in seconds.
struct Fault
{
    const char* name;
    double duration;
    std::function<void()> begin, end;
    double longestReturn;
    bool endsSession = false;
};

// Plays with several programs in pairs. Each one's partner is its neighbour in the list.
class Music
{
public:
    explicit Music (const std::vector<Instrument*>& instruments)
    {
        const auto begin = std::chrono::steady_clock::now();
        for (auto* instrument : instruments)
            players.emplace_back (*instrument, begin);
        playUntilInTime (0, 5);
    }

    // Causes the fault and ends it while all play. Expects that then all players hear their partners in time
    // again, and only a few old notes. Returns the time from the planned end of the fault until the last
    // player hears its partner again, in seconds.
    double expectBackAfter (const Fault& fault)
    {
        double longest = 0;
        for (auto& player : players)
            player.oldNotes = 0;
        const auto begin = players[0].now();
        playDuring (fault.begin);
        while (players[0].now() < begin + fault.duration)
            play();
        playDuring (fault.end);
        const auto repaired = players[0].now();
        const auto duration = repaired - begin;
        playUntilInTime (repaired, fault.longestReturn + 1);

        std::cout << fault.name << ", " << fault.duration << " s: back after";
        for (const auto& player : players)
        {
            const auto back =
                player.isInTime (repaired) ? std::max (player.inTimeSince - repaired, 0.) : 1000;
            std::cout << " " << back << " s (" << player.oldNotes << " old notes)";
            EXPECT_LT (back, fault.longestReturn) << fault.name << ", " << fault.duration << " s";
            longest = std::max (longest, duration - fault.duration + back);
            // After a short fault, all its notes arrive late. Their number grows with its real duration,
            // which is longer on a busy computer. After a long fault, the program begins only notes that are
            // still held: see MidiInputBase::catchUp. But the messages may arrive in several pieces. Then the
            // notes that are held at the end of the first piece begin too.
            EXPECT_LE (player.oldNotes,
                       fault.duration > 3 ? Player::held : 10 + 8 * std::min (duration + back, 1.75))
                << fault.name << ", " << fault.duration << " s";
        }
        std::cout << std::endl;
        return longest;
    }

    // `isWhole`: expect all controller messages. Set it to false if a session has ended, because some are
    // lost then.
    void end (bool isWhole = true)
    {
        for (auto& player : players)
            player.finish();
        for (size_t i = 0; i < players.size(); ++i)
            players[i].expectAllOf (players[i ^ 1], isWhole);
    }

    void expectEachNote() const
    {
        for (size_t i = 0; i < players.size(); ++i)
            players[i].expectEachNoteOf (players[i ^ 1]);
    }

private:
    void play()
    {
        for (auto& player : players)
            player.work();
    }

    // Plays on while `happens` runs, which can take a second on a busy computer. Otherwise the notes of this
    // time would be read too late and count as old.
    void playDuring (const std::function<void()>& happens)
    {
        auto over = std::async (std::launch::async, happens);
        while (over.wait_for (std::chrono::seconds (0)) != std::future_status::ready)
            play();
        over.get();
    }

    void playUntilInTime (double since, double longest)
    {
        while (players[0].now() < since + longest
               && ! std::all_of (players.begin(), players.end(),
                                 [&] (const Player& player) { return player.isInTime (since); }))
            play();
    }

    std::vector<Player> players;
};

inline void expectMusicOfNow (Instrument& atOne, Instrument& atTwo, const Fault& fault)
{
    Music music ({ &atOne, &atTwo });
    music.expectBackAfter (fault);
    music.end (! fault.endsSession);
}

} // namespace support
