#include "foundation/CommandTable.h"

#include "foundation/BStringList.h"

#include <gmock/gmock.h>
#include <string>
#include <vector>

using namespace Tarv;
using Texts = std::vector<std::string>;

TEST (CommandTable, takesItsWordsAndTheirValues)
{
    struct Case
    {
        Texts arguments, calls, left;
    };

    const Case cases[] = {
        { { "-start", "x", "/START" }, { "-start ", "/START " }, { "x" } },
        { { "start", "--start", "-starts", "-", "" }, {}, { "start", "--start", "-starts", "-", "" } },
        { { "-port", "-start", "-start" }, { "-port -start", "-start " }, {} },
        { { "a", "/Port" }, { "/Port is missing" }, { "a" } },
        { { "-quiet" }, {}, {} },
        { { "-give", "Bob", "1", "x" }, { "-give Bob 1" }, { "x" } },
        { { "-give", "Bob" }, { "-give is missing" }, {} },
    };
    for (const auto& [arguments, calls, left] : cases)
    {
        Texts heard;
        const auto note = [&] (const CommandCall& call)
        { heard.push_back ((call.command + " " + call.value).c_str()); };
        const std::vector<Command> table = {
            { "start", false, note },
            { "port", true, note,
              [&] (const auto& call) { heard.push_back ((call.command + " is missing").c_str()); } },
            { "quiet", true, note },
            { "give", true,
              [&] (const auto& call)
              { heard.push_back ((call.command + " " + call.value + " " + call.moreValues[0]).c_str()); },
              [&] (const auto& call) { heard.push_back ((call.command + " is missing").c_str()); }, 1 },
        };
        BStringList list;
        for (const auto& argument : arguments)
            list.list.add (argument);

        runCommands (list, table);

        Texts rest;
        for (const auto& argument : list.list)
            rest.emplace_back (argument.c_str());
        EXPECT_EQ (heard, calls);
        EXPECT_EQ (rest, left);
    }
}
