#include "midi/ports/SlowLine.h"

#include <gmock/gmock.h>

using namespace Tr;
using Tarv::SendQueue;
using Fate = SendQueue::Fate;
using Message = std::vector<uint8_t>;

namespace
{

struct Line
{
    Fate send (const Message& bytes)
    {
        const auto fate = admitToSlowLine (waiting, bytes);
        if (fate == Fate::waits)
            waiting.push_back ({ bytes, 0, {} });
        return fate;
    }

    // Fills the line with messages on a channel that the cases don't use.
    void fill()
    {
        for (int i = 0; i < 4096 / 3 + 1; ++i)
            waiting.push_back ({ { 0x9F, 1, 1 }, 0, {} });
    }

    SendQueue::Messages waiting;
};

} // namespace

TEST (SlowLine, oneThatIsFullGetsTheLastOfEachValueAndAllEndsOfNotes)
{
    struct Case
    {
        const char* name;
        std::vector<Message> before;
        Message next;
        Fate fate;
        std::vector<Message> after;
    };

    const Message sysEx{ 0xF0, 1, 2, 3, 0xF7 };
    const Case cases[] = {
        { "a newer value",
          { { 0xB0, 7, 1 }, { 0xB0, 8, 1 } },
          { 0xB0, 7, 2 },
          Fate::settled,
          { { 0xB0, 7, 2 }, { 0xB0, 8, 1 } } },
        { "the last of two",
          { { 0xB0, 7, 1 }, { 0xB0, 7, 2 } },
          { 0xB0, 7, 3 },
          Fate::settled,
          { { 0xB0, 7, 1 }, { 0xB0, 7, 3 } } },
        { "another channel",
          { { 0xB1, 7, 1 } },
          { 0xB0, 7, 2 },
          Fate::waits,
          { { 0xB1, 7, 1 }, { 0xB0, 7, 2 } } },
        { "bend", { { 0xE0, 7, 1 } }, { 0xE0, 8, 2 }, Fate::settled, { { 0xE0, 8, 2 } } },
        { "pressure",
          { { 0xD0, 7 }, { 0xA0, 7, 1 } },
          { 0xD0, 9 },
          Fate::settled,
          { { 0xD0, 9 }, { 0xA0, 7, 1 } } },
        { "pressure of a key",
          { { 0xA0, 7, 1 } },
          { 0xA0, 8, 1 },
          Fate::waits,
          { { 0xA0, 7, 1 }, { 0xA0, 8, 1 } } },
        { "part of a parameter",
          { { 0xB0, 6, 1 } },
          { 0xB0, 6, 2 },
          Fate::waits,
          { { 0xB0, 6, 1 }, { 0xB0, 6, 2 } } },
        { "bank", { { 0xB0, 0, 1 } }, { 0xB0, 0, 2 }, Fate::waits, { { 0xB0, 0, 1 }, { 0xB0, 0, 2 } } },
        { "a reset between",
          { { 0xB0, 7, 1 }, { 0xB0, 121, 0 } },
          { 0xB0, 7, 2 },
          Fate::waits,
          { { 0xB0, 7, 1 }, { 0xB0, 121, 0 }, { 0xB0, 7, 2 } } },
        { "SysEx between",
          { { 0xB0, 7, 1 }, sysEx },
          { 0xB0, 7, 2 },
          Fate::waits,
          { { 0xB0, 7, 1 }, sysEx, { 0xB0, 7, 2 } } },
        { "a note that never sounds",
          { { 0x90, 60, 1 } },
          { 0x80, 60, 64 },
          Fate::settled,
          { { 0x80, 60, 64 } } },
        { "ended by velocity 0", { { 0x90, 60, 1 } }, { 0x90, 60, 0 }, Fate::settled, { { 0x90, 60, 0 } } },
        { "a note that ended already",
          { { 0x90, 60, 1 }, { 0x80, 60, 1 } },
          { 0x80, 60, 2 },
          Fate::waits,
          { { 0x90, 60, 1 }, { 0x80, 60, 1 }, { 0x80, 60, 2 } } },
        { "a note that sounds",
          { { 0x90, 61, 1 } },
          { 0x80, 60, 64 },
          Fate::waits,
          { { 0x90, 61, 1 }, { 0x80, 60, 64 } } },
        { "a new note", {}, { 0x90, 60, 1 }, Fate::refused, {} },
        { "a program", { { 0xC0, 1 } }, { 0xC0, 2 }, Fate::waits, { { 0xC0, 1 }, { 0xC0, 2 } } },
        { "SysEx", {}, sysEx, Fate::waits, { sysEx } },
        { "start", {}, { 0xFA }, Fate::waits, { { 0xFA } } },
        { "clock", {}, { 0xF8 }, Fate::settled, {} },
        { "active sensing", {}, { 0xFE }, Fate::settled, {} },
    };
    for (const auto& [name, before, next, fate, after] : cases)
    {
        SCOPED_TRACE (name);
        Line line;
        line.fill();
        const auto others = line.waiting.size();
        for (const auto& message : before)
            line.waiting.push_back ({ message, 0, {} });
        EXPECT_EQ (line.send (next), fate);
        std::vector<Message> rest;
        for (size_t i = others; i < line.waiting.size(); ++i)
            rest.push_back (line.waiting[i].bytes);
        EXPECT_EQ (rest, after);
    }
}

TEST (SlowLine, oneWithRoomGetsAllButActiveSensing)
{
    Line line;
    line.waiting.push_back ({ Message (30000, 0xF0), 0, {} }); // long messages don't count
    for (const auto& [message, fate] : std::initializer_list<std::pair<Message, Fate>>{
             { { 0x90, 60, 1 }, Fate::waits },
             { { 0x80, 60, 1 }, Fate::waits },
             { { 0xB0, 7, 1 }, Fate::waits },
             { { 0xB0, 7, 2 }, Fate::waits },
             { { 0xF8 }, Fate::waits }, // a drum machine that misses one stays behind
             { { 0xFE }, Fate::settled },
         })
        EXPECT_EQ (line.send (message), fate);
    EXPECT_EQ (line.waiting.size(), 6u);
}

TEST (SlowLine, whatHasBegunToGoOutStays)
{
    Line line;
    line.waiting.push_back ({ { 0xB0, 7, 1 }, 1, {} });
    for (int i = 0; i < 4096; ++i)
        line.waiting.push_back ({ { 0xC0, 1 }, 0, {} });
    EXPECT_EQ (line.send ({ 0xB0, 7, 2 }), Fate::waits);
    EXPECT_EQ (line.waiting.front().bytes, (Message{ 0xB0, 7, 1 }));
}

TEST (SlowLine, endsOfSoundAreKnown)
{
    for (const auto& [message, expected] : std::initializer_list<std::pair<Message, bool>>{
             { { 0x80, 60, 1 }, true },
             { { 0x90, 60, 0 }, true },
             { { 0x90, 60, 1 }, false },
             { { 0xB0, 64, 0 }, true },
             { { 0xB0, 64, 127 }, false },
             { { 0xB0, 7, 0 }, false },
             { { 0xB0, 123, 0 }, true },
             { { 0xE0, 0, 64 }, true },
             { { 0xE0, 1, 64 }, false },
             { { 0xC0, 1 }, false },
             { { 0xF0, 0x7E, 0xF7 }, false },
         })
        EXPECT_EQ (endsSound ({ message, 0, {} }), expected) << int (message[0]) << ' ' << int (message[1]);
}
